#pragma once

#include <string>
#include <string_view>
#include <vector>

// The arguments of a program, its own path first.
class CCmdLineArgs : public std::vector<std::string> {
public:
    using vector::vector;

    // Those that this process was started with. Never empty.
    static const CCmdLineArgs& current();

    // Where an argument stands, at or after `start`; -1: nowhere.
    int find(std::string_view argument, size_t start = 0) const;
};
