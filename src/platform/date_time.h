#pragma once

#include <cstdint>
#include <string>

#include "runtime/clocks.h"

// A moment, to the second.
class CDateTime {
public:
    CDateTime() : m_seconds(clocks::wallSeconds()) {}
    explicit CDateTime(clocks::Seconds since1970) : m_seconds(since1970) {}

    // As a calendar and a clock on this machine's wall show it.
    struct Fields {
        int32_t year, month, day, hour, minute, second;  // months and days from 1

        bool operator==(const Fields&) const = default;
    };
    Fields local() const;

    // "Sun, 06 Nov 1994 08:49:37 GMT"
    std::string asHTTPDate() const;

private:
    clocks::Seconds m_seconds;
};
