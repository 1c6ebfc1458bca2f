/*
 * Stores texts in a map of maps, where one comparison decides both the order and which spellings
 * are the same key.
 */
#include "laspio/properties.h"

#include <algorithm>

bool Properties::KeyLess::operator()(const std::string& left, const std::string& right) const {
    const auto weight = [this](char character) {
        const bool isUpper = !isCaseSensitive && character >= 'A' && character <= 'Z';
        // Bytes from 0x80 on become negative and sort before ASCII, even where plain char is
        // unsigned. Only A to Z are folded: B (66) becomes b (98).
        return static_cast<signed char>(isUpper ? character - 'A' + 'a' : character);
    };
    return std::ranges::lexicographical_compare(left, right, {}, weight, weight);
}

void Properties::setValue(const std::string& key, std::string value, const std::string& section) {
    // With operator[] a new section would get a comparison that ignores case, whatever m_keyLess
    // says.
    m_sections.try_emplace(section, m_keyLess).first->second[key] = std::move(value);
}

std::string Properties::getValue(const std::string& key, const std::string& section) const {
    const auto keys = m_sections.find(section);
    if (keys == m_sections.end())
        return {};
    const auto value = keys->second.find(key);
    return value == keys->second.end() ? std::string() : value->second;
}
