#pragma once

#include <map>
#include <set>
#include <string>
#include <string_view>
#include <vector>

// Lists and maps as one line of text, the form in which settings, log lines and many messages
// carry them: "a;b;" and "key=value;other=value".
//
// A backslash stands before a separator that belongs to an item; NUL, line feed and DEL become
// "\0", "\n" and "\d". So any bytes may be in an item, another such text included. Reading
// never fails: what an item lacks at the end of a damaged text only costs that item.

std::string escapedVectorToText(const std::vector<std::string>& items, char separator = ';');
std::string escapedSetToText(const std::set<std::string>& items, char separator = ';');
std::vector<std::string> escapedTextToVector(std::string_view text, char separator = ';');
std::set<std::string> escapedTextToSet(std::string_view text, char separator = ';');

std::string mapToEscapedText(const std::map<std::string, std::string>& map);
std::string intMapToEscapedText(const std::map<int, std::string>& map);
// Of a repeated key the first value counts.
std::map<std::string, std::string> escapedTextToMap(std::string_view text);

enum class ItemEnd { Separator, EndOfText, LoneBackslash };

// The step that all readers above are made of, for callers whose items live in other memory.
// Takes one item off `rest`, with its separator, and appends its bytes to `item`.
template <class Bytes>
ItemEnd readEscapedItem(std::string_view& rest, char separator, Bytes& item) {
    while (true) {
        size_t plain = 0;
        while (plain < rest.size() && rest[plain] != separator && rest[plain] != '\\')
            ++plain;
        item.insert(item.end(), rest.begin(), rest.begin() + plain);
        rest.remove_prefix(plain);
        if (rest.empty())
            return ItemEnd::EndOfText;
        if (rest[0] == separator) {
            rest.remove_prefix(1);
            return ItemEnd::Separator;
        }
        if (rest.size() == 1) {
            rest = {};
            return ItemEnd::LoneBackslash;
        }
        const char escaped = rest[1];
        item.push_back(escaped == '0'   ? '\0'
                       : escaped == 'n' ? '\n'
                       : escaped == 'd' ? '\x7f'
                                        : escaped);
        rest.remove_prefix(2);
    }
}
