#include "wire/quiet_mode.h"

#include <stdexcept>

#include "log/log.h"

QuietMode QuietMode::fromInt(int value) {
    QuietMode mode;
    if (value >= 0 && value <= 2)
        mode.m_mode = value;
    else
        LOG(UTIL, ERROR) << "failed to convert QuietMode value [" << value
                         << "], returning normal mode";
    return mode;
}

QuietMode QuietMode::fromString(const std::string& text) {
    try {
        return fromInt(std::stoi(text));
    } catch (const std::logic_error&) {
        LOG(UTIL, ERROR) << "failed to convert QuietMode string [" << text
                         << "], returning normal mode";
        return {};
    }
}
