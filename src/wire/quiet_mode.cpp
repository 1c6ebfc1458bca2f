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

QuietMode QuietMode::fromString(const std::string& text, bool* ok) {
    int value = 0;
    bool isNumber = true;
    try {
        value = std::stoi(text);
    } catch (const std::logic_error&) {
        LOG(UTIL, ERROR) << "failed to convert QuietMode string [" << text
                         << "], returning normal mode";
        isNumber = false;
    }
    if (ok)
        *ok = isNumber;
    return fromInt(value);
}
