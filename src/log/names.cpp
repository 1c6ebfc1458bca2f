/*
 * Turns categories and levels into their names by using the enumerator as an index, and names back
 * into them by a search that ignores ASCII case. The tables must stand in the order of the
 * enumerators, since the assertions check only their lengths.
 */
#include "log/names.h"

#include <algorithm>
#include <span>

namespace tavlo {

namespace {

constexpr std::string_view categoryNames[] = {
    "NONE",
    "CORE",
    "UTIL",
    "UTIL_SECURITY_CRED",
    "UTIL_GSSAPI",
    "TEST",
    "EVENT",
    "USER",
    "SOCK",
    "SOCK_HTTP",
    "SOCK_PROXY",
    "SOCK_RESOLV",
    "SOCK_STRM",
    "LASPIO",
    "THIN",
    "NETSCAN",
    "CRYPTO",
    "DATO",
    "REP",
    "GWS",
    "NLS",
    "NSPW",
    "COM_INSTALLER",
    "HARLEN_CLIENT",
    "HARLEN_PROTOCOL",
    "AUTO_UPDATER",
};
static_assert(std::size(categoryNames) == categoryCount);

constexpr std::string_view levelNames[] = {
    "NONE", "FATAL_ERROR", "ERROR", "WARNING", "NOTICE", "INFO",
    "DBG1", "DBG2",        "DBG3",  "DEVEL",   "DBG4",
};
static_assert(std::size(levelNames) == levelCount);

template <class T>
std::optional<T> find(std::span<const std::string_view> names, std::string_view name) {
    // The sought name is lowered once, each table entry as it is compared. The position of the
    // match becomes the enumerator: "dbg1" is found at index 6 of levelNames. An unknown name
    // gives an empty optional.
    const auto found = std::ranges::find(names, lower(name), lower);
    if (found == names.end())
        return {};
    return T(found - names.begin());
}

}  // namespace

std::string lower(std::string_view text) {
    std::string result(text);
    // Changes only A to Z, whatever the locale; other bytes, such as those of UTF-8, stay as they
    // are.
    for (char& c : result)
        if (c >= 'A' && c <= 'Z')
            c = char(c - 'A' + 'a');
    return result;
}

std::string_view nameOf(Category category) {
    return categoryNames[size_t(category)];
}
std::string_view nameOf(Level level) {
    return levelNames[size_t(level)];
}
std::optional<Category> categoryOf(std::string_view name) {
    return find<Category>(categoryNames, name);
}
std::optional<Level> levelOf(std::string_view name) {
    return find<Level>(levelNames, name);
}

}  // namespace tavlo
