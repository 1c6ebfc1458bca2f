/*
 * Turns the tagged items of a language pack into metadata, translations and format specifiers.
 * Init() has to come first, as it loads the file and keeps the items before the translations. Each
 * Read method then rewinds the one shared parser through openSection(), takes the count in front
 * of the first record and walks that many records. Sections can thus be read repeatedly and in any
 * order, but not one within another. Metadata and translations are views into content(), which
 * must outlive them.
 */
#include "nls/rdf_reader.h"

#include <ranges>
#include <stdexcept>
#include <utility>

#include "log/log.h"

using Items = CRDFParser::Items;

namespace {

// A section holds a count and then records, each opened by a marker that also ends the one before.
// VariantId belongs to a variant although its value stands behind those of the metadata.
enum Tag : uint8_t {
    TranslationsSection = 0x86,
    EntryCount = 0x87,
    Entry = 0x88,
    EntryKey = 0x89,
    EntryVariants = 0x8A,
    VariantCount = 0x8B,
    Variant = 0x8C,
    VariantStringNumber = 0x8D,
    VariantContext = 0x8E,
    VariantNumber = 0x8F,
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
    // Without a translations section the file counts as no pack, so "ORDF" alone fails here.
    if (!m_parser.ReadUntil(TranslationsSection, m_header)) {
        LOG(NLS, ERROR) << "error parsing file";
        return false;
    }
    return true;
}

Items CRDFReader::openSection(uint8_t section, uint8_t record) {
    Items items;
    m_parser.restart();
    // A missing section shows only in the missing count: ReadMetadata() and ReadEntries() take
    // that as zero, ReadFormatters() throws.
    m_parser.SkipTo(section);
    m_parser.ReadUntil(record, items);
    return items;
}

std::map<std::string_view, std::string_view> CRDFReader::ReadMetadata() {
    std::map<std::string_view, std::string_view> metadata;
    Items items = openSection(MetadataSection, Metadata);
    for (uint64_t left = items.number(MetadataCount).value_or(0); left > 0; --left) {
        // The last record has no successor to stop at, so false is normal here.
        m_parser.ReadUntil(Metadata, items);
        metadata.emplace(items.text(MetadataKey).value_or(""),
                         items.text(MetadataValue).value_or(""));
    }
    return metadata;
}

bool CRDFReader::ReadEntries(const std::function<void(const TranslationEntry&)>& take) {
    // What an entry or a variant lacks is that of the one before, but for the id.
    TranslationEntry entry;
    TranslationVariant variant;
    Items items = openSection(TranslationsSection, Entry);
    for (uint64_t entries = items.number(EntryCount).value_or(0); entries > 0; --entries) {
        m_parser.ReadUntil(EntryVariants, items);
        entry.key = items.text(EntryKey).value_or(entry.key);
        entry.variants.clear();
        m_parser.ReadUntil(Variant, items);
        // Even an entry without variants has a Variant marker behind its count. If there is no
        // count, the claimed entries have run out or are damaged, and the caller must drop those
        // it was already given.
        const auto variants = items.number(VariantCount);
        if (!variants)
            return false;

        for (uint64_t left = *variants; left > 0; --left) {
            // Of two variants the first ends at the next Variant and the second at the next Entry,
            // where the next round begins.
            m_parser.ReadUntil(left > 1 ? Variant : Entry, items);
            variant.text = items.text(VariantText).value_or(variant.text);
            variant.context = items.text(VariantContext).value_or(variant.context);
            variant.id = items.text(VariantId).value_or("");
            variant.number = uint32_t(items.number(VariantNumber).value_or(variant.number));
            variant.stringNumber =
                uint32_t(items.number(VariantStringNumber).value_or(variant.stringNumber));
            entry.variants.push_back(variant);
        }
        if (*variants == 0)
            m_parser.ReadUntil(Entry, items);
        take(entry);
    }
    return true;
}

Translations CRDFReader::ReadTranslations() {
    Translations translations;
    const bool isSound = ReadEntries([&](const TranslationEntry& entry) {
        // Where a text has several variants or entries, the first variant counts. Of an id it is
        // the first within the last entry that has it.
        auto& translation = translations.byText[entry.key];
        if (!translation && !entry.variants.empty())
            translation = entry.variants.front().text;
        // Backwards, so that the first variant is written last: of x=1 and x=2 in one entry, 1
        // stays.
        for (const TranslationVariant& variant : entry.variants | std::views::reverse)
            if (!variant.id.empty())
                translations.byId.insert_or_assign(variant.id, variant.text);
    });
    return isSound ? std::move(translations) : Translations();
}

std::vector<FormatSpecifier> CRDFReader::ReadFormatters() {
    std::vector<FormatSpecifier> specifiers;
    Items items = openSection(FormattersSection, Formatter);
    const auto count = items.number(FormatterCount);
    if (!count)
        throw std::runtime_error("malformed RDF file");
    std::string_view name, format;
    // Names and formats with bytes of their own in the file can't exceed its size together;
    // inherited ones are charged again for each record and can.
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
