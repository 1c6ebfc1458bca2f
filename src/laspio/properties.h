#pragma once

#include <map>
#include <string>

// What owners note about a thing: texts by section and key.
class Properties {
public:
    // Byte by byte, as signed characters.
    struct KeyLess {
        bool isCaseSensitive;
        bool operator()(const std::string& left, const std::string& right) const;
    };

    explicit Properties(bool areSectionsCaseSensitive = true, bool areKeysCaseSensitive = true)
        : m_sections(KeyLess{areSectionsCaseSensitive}), m_keyLess{areKeysCaseSensitive} {}

    void setValue(const std::string& key, std::string value, const std::string& section = {});
    // Empty when there is none.
    std::string getValue(const std::string& key, const std::string& section = {}) const;

private:
    using Section = std::map<std::string, std::string, KeyLess>;

    std::map<std::string, Section, KeyLess> m_sections;
    KeyLess m_keyLess;
};
