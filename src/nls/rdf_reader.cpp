#include "nls/rdf_reader.h"

#include <stdexcept>

#include "log/log.h"

using Items = CRDFParser::Items;

namespace {

enum Tag : uint8_t {
    TranslationsSection = 0x86,
    EntryCount = 0x87,
    Entry = 0x88,
    EntryKey = 0x89,
    EntryVariants = 0x8A,
    VariantCount = 0x8B,
    Variant = 0x8C,
    VariantText = 0x90,
    FormattersSection = 0x94,
    FormatterCount = 0x95,
    Formatter = 0x96,
    FormatterName = 0x97,
    FormatterFormat = 0x98,
    MetadataSection = 0x99,
    MetadataCount = 0x9A,
    Metadata = 0x9B,
    MetadataKey = 0x9C,
    MetadataValue = 0x9D,
    VariantId = 0x9E,
};

}  // namespace

bool CRDFReader::Init() {
    TRACE(NLS, DBG1, "CRDFReader::Init");
    if (!m_parser.OpenFile(m_path)) {
        LOG(NLS, ERROR) << "error opening file";
        return false;
    }
    if (Items header; !m_parser.ReadUntil(TranslationsSection, header)) {
        LOG(NLS, ERROR) << "error parsing file";
        return false;
    }
    return true;
}

Items CRDFReader::openSection(uint8_t section, uint8_t record) {
    Items items;
    m_parser.restart();
    m_parser.SkipTo(section);
    m_parser.ReadUntil(record, items);
    return items;
}

std::map<std::string_view, std::string_view> CRDFReader::ReadMetadata() {
    std::map<std::string_view, std::string_view> metadata;
    Items items = openSection(MetadataSection, Metadata);
    for (uint64_t left = items.number(MetadataCount).value_or(0); left > 0; --left) {
        m_parser.ReadUntil(Metadata, items);
        metadata.emplace(items.text(MetadataKey).value_or(""),
                         items.text(MetadataValue).value_or(""));
    }
    return metadata;
}

Translations CRDFReader::ReadTranslations() {
    Translations translations;
    // What an entry or a variant lacks is that of the one before.
    std::string_view key, text;
    Items items = openSection(TranslationsSection, Entry);
    for (uint64_t entries = items.number(EntryCount).value_or(0); entries > 0; --entries) {
        m_parser.ReadUntil(EntryVariants, items);
        key = items.text(EntryKey).value_or(key);
        m_parser.ReadUntil(Variant, items);
        const auto variants = items.number(VariantCount);
        if (!variants)
            return {};

        // Where a text has several variants or entries, the first variant counts. Of an id it is
        // the first within the last entry that has it.
        auto& translation = translations.byText[key];
        std::map<std::string_view, std::string_view> byId;
        for (uint64_t left = *variants; left > 0; --left) {
            m_parser.ReadUntil(left > 1 ? Variant : Entry, items);
            text = items.text(VariantText).value_or(text);
            if (!translation)
                translation = text;
            if (const auto id = items.text(VariantId); id && !id->empty())
                byId.emplace(*id, text);
        }
        if (*variants == 0)
            m_parser.ReadUntil(Entry, items);
        for (const auto& [id, textOfId] : byId)
            translations.byId.insert_or_assign(id, textOfId);
    }
    return translations;
}

std::vector<FormatSpecifier> CRDFReader::ReadFormatters() {
    std::vector<FormatSpecifier> specifiers;
    Items items = openSection(FormattersSection, Formatter);
    const auto count = items.number(FormatterCount);
    if (!count)
        throw std::runtime_error("malformed RDF file");
    std::string_view name, format;
    size_t room = content()->size();
    for (uint64_t left = *count; left > 0; --left) {
        m_parser.ReadUntil(Formatter, items);
        name = items.text(FormatterName).value_or(name);
        format = items.text(FormatterFormat).value_or(format);
        // Records that repeat a long format could make a small pack fill the memory.
        if (name.size() + format.size() > room)
            throw std::runtime_error("malformed RDF file");
        room -= name.size() + format.size();
        specifiers.push_back(CFormatSpecifierFactory::Create(name, format));
    }
    return specifiers;
}
