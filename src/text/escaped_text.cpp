#include "text/escaped_text.h"

namespace {

void appendEscaped(std::string& text, std::string_view item, char separator) {
    const auto isPlain = [separator](char byte) {
        return byte != separator && byte != '\\' && byte != '\0' && byte != '\n' && byte != '\x7f';
    };
    while (true) {
        size_t plain = 0;
        while (plain < item.size() && isPlain(item[plain]))
            ++plain;
        text.append(item, 0, plain);
        if (plain == item.size())
            return;
        const char byte = item[plain];
        text += '\\';
        text += byte == '\0' ? '0' : byte == '\n' ? 'n' : byte == '\x7f' ? 'd' : byte;
        item.remove_prefix(plain + 1);
    }
}

template <class Items>
std::string itemsToText(const Items& items, char separator) {
    std::string text;
    for (const std::string& item : items) {
        appendEscaped(text, item, separator);
        text += separator;
    }
    return text;
}

template <class Items>
Items textToItems(std::string_view text, char separator) {
    Items items;
    while (!text.empty()) {
        std::string item;
        if (readEscapedItem(text, separator, item) != ItemEnd::LoneBackslash)
            items.insert(items.end(), std::move(item));
    }
    return items;
}

void appendPair(std::string& text, std::string_view key, std::string_view value) {
    if (!text.empty())
        text += ';';
    appendEscaped(text, key, '=');
    text += '=';
    appendEscaped(text, value, ';');
}

}  // namespace

std::string escapedVectorToText(const std::vector<std::string>& items, char separator) {
    return itemsToText(items, separator);
}

std::string escapedSetToText(const std::set<std::string>& items, char separator) {
    return itemsToText(items, separator);
}

std::vector<std::string> escapedTextToVector(std::string_view text, char separator) {
    return textToItems<std::vector<std::string>>(text, separator);
}

std::set<std::string> escapedTextToSet(std::string_view text, char separator) {
    return textToItems<std::set<std::string>>(text, separator);
}

std::string mapToEscapedText(const std::map<std::string, std::string>& map) {
    std::string text;
    for (const auto& [key, value] : map)
        appendPair(text, key, value);
    return text;
}

std::string intMapToEscapedText(const std::map<int, std::string>& map) {
    std::string text;
    for (const auto& [key, value] : map)
        appendPair(text, std::to_string(key), value);
    return text;
}

std::map<std::string, std::string> escapedTextToMap(std::string_view text) {
    std::map<std::string, std::string> map;
    while (!text.empty()) {
        std::string key, value;
        if (readEscapedItem(text, '=', key) != ItemEnd::Separator ||
            readEscapedItem(text, ';', value) == ItemEnd::LoneBackslash)
            break;
        // The writer sorts, so the end is nearly always the right place.
        map.try_emplace(map.end(), std::move(key), std::move(value));
    }
    return map;
}
