/*
 * Writes language packs for tests: item() gives a tag with its number, data() puts a size prefix
 * in front, text() adds a NUL, and pack() joins such pieces into a whole file, which PackFolder
 * can store.
 */
#pragma once

#include <cstdint>
#include <fstream>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "host/testing.h"

// Language packs for tests, as a whole or piece by piece.
namespace nls::testing {

// An item of fixed size, or with empty data a marker.
inline std::string item(int tag, uint64_t number = 0, int size = 0) {
    std::string bytes(1, char(tag));
    // Highest byte first: item(0x87, 258, 4) gives 87 00 00 01 02. A number too big for `size`
    // loses its upper bytes.
    while (size-- > 0)
        bytes += char(number >> 8 * size);
    return bytes;
}
inline std::string data(int tag, std::string_view content) {
    return item(0x93, content.size(), 4) + item(tag) + std::string(content);
}
inline std::string text(int tag, std::string_view text) {
    // The size counts the NUL: text(0x97, "A") gives 93 00 00 00 02 97 41 00.
    return data(tag, std::string(text) + '\0');
}

using Pairs = std::vector<std::pair<std::string, std::string>>;

inline std::string pack(const Pairs& translations, const Pairs& formatters = {},
                        const Pairs& metadata = {}) {
    // The counts have 4, 2 and 1 bytes, so metadata is limited to 255 pairs. Empty lists still get
    // a section, as ReadFormatters() throws without a count.
    std::string entries = item(0x87, translations.size(), 4);
    for (const auto& [key, translation] : translations)
        entries += item(0x88) + text(0x89, key) + item(0x8A) + item(0x8B, 1, 2) + item(0x8C) +
                   text(0x90, translation);
    std::string specifiers = item(0x95, formatters.size(), 2);
    for (const auto& [name, format] : formatters)
        specifiers += item(0x96) + text(0x97, name) + text(0x98, format);
    std::string facts = item(0x9A, metadata.size(), 1);
    for (const auto& [key, value] : metadata)
        facts += item(0x9B) + text(0x9C, key) + text(0x9D, value);
    return "ORDF" + data(0x86, entries) + data(0x94, specifiers) + data(0x99, facts);
}

// A folder of its own for the packs of one test.
class PackFolder {
public:
    std::string write(std::string_view content) const {
        std::string path = m_host.path() + "pack.rdf";
        // The temporary stream closes with this statement, so the file is complete before its path
        // is returned.
        std::ofstream(path, std::ios::binary) << content;
        return path;
    }
    const std::string& path() const { return m_host.path(); }

private:
    host::TestHost m_host;
};

}  // namespace nls::testing
