#pragma once

#include <string>

#include "log/log.h"
#include "runtime/clocks.h"

namespace util {

// Makes a call that may ask other machines, and logs how long it took, also when it throws.
template <class Call>
auto tavloCallDuration(const std::string& first, const std::string& second, Call call) {
    struct Timing {
        const std::string &first, &second;
        const int64_t start = clocks::monotonicMicroseconds();
        ~Timing() {
            LOGF(NETSCAN, DBG3, "%s %s Duration: %f", first.c_str(), second.c_str(),
                 double(clocks::monotonicMicroseconds() - start) / 1e6);
        }
    } timing{first, second};
    return call();
}

}  // namespace util
