#include "host/proxy/dconf.h"

#include <algorithm>
#include <boost/endian/conversion.hpp>
#include <optional>

namespace host {
namespace {

// Beyond its end a file has nothing but zeros.
uint32_t numberAt(std::string_view bytes, uint64_t offset) {
    if (offset + sizeof(uint32_t) > bytes.size())
        return 0;
    return boost::endian::load_little_u32(
        reinterpret_cast<const unsigned char*>(bytes.data() + offset));
}

std::string_view part(std::string_view bytes, uint64_t start, uint64_t end) {
    return start <= end && end <= bytes.size() ? bytes.substr(start, end - start) : "";
}

// A value has its type behind it, after a NUL.
std::optional<std::string> textOf(std::string_view variant) {
    const size_t typeStart = variant.rfind('\0') + 1;
    if (typeStart == 0)
        return {};
    const std::string_view type = variant.substr(typeStart),
                           value = variant.substr(0, typeStart - 1);
    if (type == "s")
        return std::string(value.substr(0, value.find('\0')));
    if (type == "i")
        return std::to_string(int32_t(numberAt(value, 0)));
    if (type != "as" || value.empty())
        return {};
    // Behind the items stand their ends, in numbers that are as long as the size wants it.
    const size_t width = value.size() < 0x100 ? 1 : value.size() < 0x10000 ? 2 : 4;
    std::string lastEnd(value.substr(value.size() - width));
    lastEnd.resize(sizeof(uint32_t));
    std::string items(value.substr(0, numberAt(lastEnd, 0)));
    std::ranges::replace(items, '\0', '\n');
    return items;
}

using Values = std::map<std::string, std::string>;

// A hash table, of which we only need the items. Each has a part of its key and says which item has
// the part before.
class Items {
public:
    Items(std::string_view file, std::string_view table) : m_file(file), m_table(table) {
        const uint64_t bloomWords = numberAt(m_table, 0) & 0x07FFFFFF;
        const uint64_t buckets = numberAt(m_table, 4);
        m_first = 8 + 4 * (bloomWords + buckets);
    }

    uint32_t count() const {
        return m_first < m_table.size() ? uint32_t((m_table.size() - m_first) / itemSize) : 0;
    }
    char kind(uint32_t item) const { return char(field(item, 12) >> 16); }
    std::string_view value(uint32_t item) const {
        return part(m_file, field(item, 16), field(item, 20));
    }
    // Empty when it is longer than any that we look for.
    std::string key(uint32_t item) const {
        constexpr int deepest = 20;
        constexpr size_t longest = 100;
        std::string key;
        for (int depth = 0; depth < deepest && item < count(); ++depth) {
            const uint64_t start = field(item, 8), size = field(item, 12) & 0xFFFF;
            if (key.size() + size > longest)
                return {};
            key.insert(0, part(m_file, start, start + size));
            item = field(item, 4);
        }
        return key;
    }

private:
    static constexpr uint64_t itemSize = 24;

    uint32_t field(uint32_t item, uint64_t offset) const {
        return numberAt(m_table, m_first + item * itemSize + offset);
    }

    const std::string_view m_file, m_table;
    uint64_t m_first;
};

// Those of the whole database.
Items itemsOf(std::string_view database) {
    const bool isOne = database.starts_with("GVariant");
    return {database, isOne ? part(database, numberAt(database, 16), numberAt(database, 20)) : ""};
}

Values valuesOf(const Items& items, std::string_view prefix) {
    // Many items may share one long value.
    constexpr size_t mostValues = 100, longestValue = 10000;
    Values values;
    for (uint32_t item = 0; item < items.count() && values.size() < mostValues; ++item) {
        if (items.kind(item) != 'v' || items.value(item).size() > longestValue)
            continue;
        const std::string key = items.key(item);
        if (!key.starts_with(prefix))
            continue;
        if (auto text = textOf(items.value(item)))
            values.emplace(key, *std::move(text));
    }
    return values;
}

}  // namespace

Values readDconf(std::string_view database, std::string_view prefix) {
    return valuesOf(itemsOf(database), prefix);
}

Values locksInDconf(std::string_view database, std::string_view prefix) {
    const Items items = itemsOf(database);
    for (uint32_t item = 0; item < items.count(); ++item) {
        if (items.kind(item) == 'H' && items.key(item) == ".locks")
            return valuesOf({database, items.value(item)}, prefix);
    }
    return {};
}

}  // namespace host
