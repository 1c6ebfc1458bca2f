#pragma once

#include <cstddef>
#include <cstdint>
#include <limits>
#include <string>
#include <string_view>
#include <vector>

namespace host {

// When a user has logged on last. The system keeps only the beginning of a long name.
struct LastLogon {
    std::string user;
    uint32_t time;  // seconds since 1970
};

// Of those who have logged on at a terminal, a desktop or over ssh in the last two months, the last
// one first. There may be a hundred thousand records, so ask once for all users.
std::vector<LastLogon> lastLogons(size_t most = std::numeric_limits<size_t>::max());
std::string_view recordedName(std::string_view user);

}  // namespace host
