#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "nls/format_specifier.h"
#include "nls/rdf_parser.h"

// One translation of a text. Of several the first counts; an id names one of them.
struct TranslationVariant {
    std::string_view text;
    std::string_view context;
    std::string_view id;  // mostly none
    uint32_t number = 0;
    uint32_t stringNumber = 0;
};

struct TranslationEntry {
    std::string_view key;  // the source text
    std::vector<TranslationVariant> variants;
};

// What a language pack translates.
struct Translations {
    // By the source text; none where the pack has only that.
    std::unordered_map<std::string_view, std::optional<std::string_view>> byText;
    std::unordered_map<std::string_view, std::string_view> byId;
};

// Reads the sections of a language pack, in any order. Throws std::runtime_error for a malformed
// one; of a file that is cut short it reads what is there. All texts are part of its content.
class CRDFReader {
public:
    explicit CRDFReader(const CPath& path) : m_path(path) {}

    // False, with a line in the log, when the file can't be read or isn't a pack.
    bool Init();

    // What stands before the sections, under the tags 0x80 to 0x83.
    const CRDFParser::Items& header() const { return m_header; }

    std::map<std::string_view, std::string_view> ReadMetadata();
    // Gives one after the other, as a small pack can claim to have very many. False: the section is
    // malformed, and nothing of it counts.
    bool ReadEntries(const std::function<void(const TranslationEntry&)>& take);
    Translations ReadTranslations();
    std::vector<FormatSpecifier> ReadFormatters();

    const std::shared_ptr<const std::string>& content() const { return m_parser.content(); }

private:
    // The items before the section's first record.
    CRDFParser::Items openSection(uint8_t section, uint8_t record);

    CPath m_path;
    CRDFParser m_parser;
    CRDFParser::Items m_header;
};
