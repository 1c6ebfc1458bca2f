#pragma once

#include <string>

#include "runtime/clocks.h"

// A moment, to the second.
class CDateTime {
public:
    CDateTime() : m_seconds(clocks::wallSeconds()) {}
    explicit CDateTime(clocks::Seconds since1970) : m_seconds(since1970) {}

    // "Sun, 06 Nov 1994 08:49:37 GMT"
    std::string asHTTPDate() const;

private:
    clocks::Seconds m_seconds;
};
