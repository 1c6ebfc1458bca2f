#pragma once

#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "text/strings.h"

// Names in the order in which they were first added, without those that differ only in case.
class NameList {
public:
    void add(std::string_view name) {
        if (m_known.insert(toLower(std::string(name))).second)
            m_names.emplace_back(name);
    }
    std::vector<std::string> take() { return std::move(m_names); }

private:
    std::set<std::string> m_known;
    std::vector<std::string> m_names;
};
