#pragma once

#include <cstdio>
#include <string_view>

#include "log/log.h"
#include "runtime/clocks.h"

namespace util {

// Makes a call that may ask other machines, and logs how long it took, also when it throws.
template <class Call>
auto tavloCallDuration(std::string_view first, std::string_view second, Call call) {
    struct Timing {
        std::string_view first, second;
        const int64_t start = clocks::monotonicMicroseconds();
        ~Timing() {
            char seconds[32];
            std::snprintf(seconds, sizeof seconds, "%f",
                          double(clocks::monotonicMicroseconds() - start) / 1e6);
            LOG(NETSCAN, DBG3) << first << " " << second << " Duration: " << seconds;
        }
    } timing{first, second};
    return call();
}

}  // namespace util
