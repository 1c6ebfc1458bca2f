#pragma once

#include <cstdint>
#include <functional>
#include <memory>

class CTranslator;

// What is added to each time before a text tells it, such as the distance to another time zone.
struct TimeOffset {
    int64_t seconds = 0;
    // Answers for one time, which may lie in summer or winter. Where there is none or it answers 0,
    // the seconds above count, and for a time that is 0, too.
    std::function<int64_t(int64_t time)> provider;

    explicit operator bool() const { return seconds != 0 || provider; }
    int64_t at(int64_t time) const;
};

// How one thread translates, if otherwise than the process: say for somebody who sits far away.
//
//     TranslatorConfiguration::instance().translator = french;
//     send(TR("Hello %s", name));
struct TranslatorConfiguration {
    // That of the calling thread.
    static TranslatorConfiguration& instance();

    std::shared_ptr<CTranslator> translator;  // none: that of the process
    TimeOffset timeOffset;
};
