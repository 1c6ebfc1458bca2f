#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "nls/format_specifier.h"
#include "nls/rdf_parser.h"

// What a language pack translates. The texts are part of its content.
struct Translations {
    // By the source text; none where the pack has only that.
    std::unordered_map<std::string_view, std::optional<std::string_view>> byText;
    std::unordered_map<std::string_view, std::string_view> byId;
};

// Reads the sections of a language pack, in any order. Throws std::runtime_error for a malformed
// one; of a file that is cut short it reads what is there.
class CRDFReader {
public:
    explicit CRDFReader(const CPath& path) : m_path(path) {}

    // False, with a line in the log, when the file can't be read or isn't a pack.
    bool Init();

    std::map<std::string_view, std::string_view> ReadMetadata();
    Translations ReadTranslations();
    std::vector<FormatSpecifier> ReadFormatters();

    const std::shared_ptr<const std::string>& content() const { return m_parser.content(); }

private:
    // The items before the section's first record.
    CRDFParser::Items openSection(uint8_t section, uint8_t record);

    CPath m_path;
    CRDFParser m_parser;
};
