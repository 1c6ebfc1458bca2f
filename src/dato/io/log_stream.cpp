#include "dato/io/log_stream.h"

#include <algorithm>
#include <array>

#include "log/log.h"

namespace dato {

std::atomic<LogStreamInterface*> LogStreamInterface::s_instance = nullptr;

namespace contrib {

namespace {

tavlo::Level levelOf(int severity) {
    using enum tavlo::Level;
    constexpr std::array levels{ERROR, INFO, DBG1, DBG2, DBG3};
    return levels[std::min(unsigned(severity), unsigned(levels.size() - 1))];
}

}  // namespace

void TavloLogStream::install() {
    static TavloLogStream& stream = *new TavloLogStream;  // threads may outlive static objects
    if (!instance())
        setInstance(&stream);
}

bool TavloLogStream::isEnabled(int, int severity) const {
    return tavlo::isEnabled(tavlo::Category::DATO, levelOf(severity));
}

void TavloLogStream::write(int, int severity, const std::string& text) {
    tavlopp_ostream(tavlo::Category::DATO, levelOf(severity)) << text;
}

}  // namespace contrib
}  // namespace dato
