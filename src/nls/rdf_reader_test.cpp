/*
 * Checks CRDFReader and CRDFParser::isWhole() against packs put together piece by piece. The
 * helpers build entries and sections from the functions of nls/testing.h and take the count of a
 * section separately, so that a test can claim more than it writes. read() stores the pack in a
 * file and opens it with a new reader that replaces the last one. Texts that a reader returned
 * point into its content, so they must not be used after the next read().
 */
#include "nls/rdf_reader.h"

#include <gmock/gmock.h>

#include <optional>
#include <stdexcept>

#include "log/config.h"
#include "nls/testing.h"

namespace {

using namespace nls::testing;
using std::string;
using ::testing::IsEmpty;
using ::testing::Pair;
using ::testing::UnorderedElementsAre;

string entry(std::string_view key, const std::vector<string>& variants) {
    string bytes = item(0x88) + text(0x89, key) + item(0x8A) + item(0x8B, variants.size(), 2);
    for (const string& variant : variants)
        bytes += item(0x8C) + variant;
    // ReadEntries() looks for the count in front of a Variant marker, so an entry without variants
    // needs one too.
    return variants.empty() ? bytes + item(0x8C) : bytes;
}
string translated(std::string_view text, std::string_view id = "") {
    // Qualified because the parameter hides the function text(). Without an id an empty one is
    // written, which counts as none.
    return nls::testing::text(0x90, text) + nls::testing::text(0x9E, id);
}
string translations(uint32_t count, const string& entries) {
    return data(0x86, item(0x87, count, 4) + entries);
}
string formatters(uint16_t count, const string& records) {
    return data(0x94, item(0x95, count, 2) + records);
}

class RDFReader : public ::testing::Test {
protected:
    CRDFReader& read(const string& sections) {
        m_reader.emplace(m_folder.write("ORDF" + sections));
        EXPECT_TRUE(m_reader->Init());
        return *m_reader;
    }

    PackFolder m_folder;
    std::optional<CRDFReader> m_reader;
};

TEST_F(RDFReader, findsSectionsInAnyOrder) {
    // The content consists of the tags of the three sections, so a parser that looked into unknown
    // items would stop at the wrong place.
    const string unknown = data(0xA0, "\x86\x94\x99");
    const string texts = translations(1, unknown + entry("End", {unknown + translated("Ende")}));
    const string words = formatters(1, item(0x96) + text(0x97, "COMPANY") + text(0x98, "Acme"));
    const string facts =
        data(0x99, item(0x9A, 2, 1) + item(0x9B) + text(0x9C, "a") + text(0x9D, "1") + item(0x9B) +
                       text(0x9C, "a") + text(0x9D, "2"));
    const string header = item(0x80, 7, 2) + text(0x81, "header") + unknown;

    for (const string& sections : {texts + words + facts, facts + words + texts}) {
        CRDFReader& reader = read(header + sections);
        // The second round shows that no method depends on where the last one left the parser.
        for (int i = 0; i < 2; ++i) {
            EXPECT_THAT(reader.ReadMetadata(), UnorderedElementsAre(Pair("a", "1")));
            EXPECT_EQ(reader.ReadTranslations().byText.at("End"), "Ende");
            ASSERT_EQ(reader.ReadFormatters().size(), 1u);
            EXPECT_EQ(reader.ReadFormatters()[0].format, "Acme");
        }
    }
}

TEST_F(RDFReader, choosesAmongVariants) {
    const Translations all =
        read(translations(
                 6, entry("empty", {}) + entry("a", {translated("1", "x"), translated("2", "y")}) +
                        entry("a", {translated("3", "y")}) + entry("empty", {translated("4")}) +
                        // Without a text, and with another tag twice.
                        entry("b", {text(0x9E, "z") + text(0x9E, "w")}) +
                        entry("", {translated("5")})))
            .ReadTranslations();
    // The first "empty" has no variant, so the later one gives "4", while "a" keeps its first
    // text. "b" has no text and takes over "4" from the variant before. The last key is there,
    // only empty, so it isn't replaced by "b".
    EXPECT_THAT(all.byText, UnorderedElementsAre(Pair("empty", "4"), Pair("a", "1"), Pair("b", "4"),
                                                 Pair("", "5")));
    // "y" is "2" after the first entry for "a" and becomes "3" with the second. Of "z" and "w" in
    // one variant the first item counts.
    EXPECT_THAT(all.byId, UnorderedElementsAre(Pair("x", "1"), Pair("y", "3"), Pair("z", "4")));
}

TEST_F(RDFReader, tellsAllThatAPackSays) {
    const string all = text(0x8E, "menu") + item(0x8F, 2, 4) + item(0x8D, 77, 4) + translated("1");
    CRDFReader& reader =
        read(item(0x80, 7, 2) + text(0x83, "maker") +
             translations(2, entry("a", {all, translated("2", "x")}) + entry("b", {})));
    EXPECT_EQ(reader.header().number(0x80), 7u);
    EXPECT_EQ(reader.header().text(0x83), "maker");
    EXPECT_FALSE(reader.header().number(0x82));

    std::vector<string> told;
    EXPECT_TRUE(reader.ReadEntries([&](const TranslationEntry& entry) {
        told.emplace_back(entry.key);
        for (const auto& [text, context, id, number, stringNumber] : entry.variants)
            told.push_back(string(text) + "," + string(context) + "," + string(id) + "," +
                           std::to_string(number) + "," + std::to_string(stringNumber));
    }));
    // The second variant has only a text and an id of its own, and takes "menu", 2 and 77 from the
    // first.
    EXPECT_THAT(told, ::testing::ElementsAre("a", "1,menu,,2,77", "2,menu,x,2,77", "b"));
}

TEST_F(RDFReader, takesATextWithoutNulWhole) {
    // data() adds no NUL, unlike text(), so a reader that always cut the last byte would give
    // "En".
    const string key = data(0x89, "End"), translation = data(0x90, "Ende");
    const string bytes =
        item(0x88) + key + item(0x8A) + item(0x8B, 1, 2) + item(0x8C) + translation;
    EXPECT_THAT(read(translations(1, bytes)).ReadTranslations().byText,
                UnorderedElementsAre(Pair("End", "Ende")));
}

// Neither reserves what the file only claims to hold.
TEST_F(RDFReader, doesNotTrustCountsAndLengths) {
    const string end = entry("End", {translated("Ende")});
    // The second round finds no variant count, so ReadEntries() gives up and the intact first
    // entry is dropped too.
    EXPECT_THAT(read(translations(0xFFFFFFFF, end)).ReadTranslations().byText, IsEmpty());

    const string longer = item(0x88) + item(0x93, 0xFFFFFFF0, 4) + item(0x89) + "End";
    EXPECT_THAT(read(translations(2, end + longer)).ReadTranslations().byText, IsEmpty());

    // One long format for as many names as the count allows.
    string records = item(0x96) + text(0x97, "A") + text(0x98, string(1 << 20, 'x'));
    // These have only a name and take over the format of 1 MiB. The first record uses 1048577
    // bytes of the room and the names add just about 64 KB to the file, so the second record
    // already throws.
    for (int i = 0; i < 5000; ++i)
        records += item(0x96) + text(0x97, "A" + std::to_string(i));
    EXPECT_THROW(read(translations(0, "") + formatters(5001, records)).ReadFormatters(),
                 std::runtime_error);
}

TEST_F(RDFReader, noticesWhenSomethingIsMissing) {
    const string unknown = data(0xA0, "x");
    const string whole = "ORDF" + unknown + translations(1, entry("End", {translated("Ende")})) +
                         formatters(1, item(0x96) + text(0x97, "COMPANY") + text(0x98, "Acme"));
    EXPECT_TRUE(CRDFParser::isWhole(whole));
    EXPECT_TRUE(CRDFParser::isWhole(whole + unknown));
    // This includes cuts between two items, for instance right before the formatters, where no
    // item is incomplete.
    for (size_t size = 0; size < whole.size(); ++size)
        EXPECT_FALSE(CRDFParser::isWhole(whole.substr(0, size))) << size;
}

TEST_F(RDFReader, refusesPacksWithoutFormatters) {
    CRDFReader& reader = read(translations(0, ""));
    EXPECT_THAT(reader.ReadMetadata(), IsEmpty());
    EXPECT_THAT(reader.ReadTranslations().byText, IsEmpty());
    EXPECT_THROW(reader.ReadFormatters(), std::runtime_error);
}

TEST_F(RDFReader, saysWhyAFileIsNoPack) {
    const tavlo::Capture log(tavlo::Category::NLS, tavlo::Level::ERROR);
    // The bad number is "FDRO" with its first byte highest: 0x4644524F is 1178882639.
    const std::pair<string, string> cases[] = {
        {"ORDF", "error parsing file"},
        {"ORD", "error reading magic number -- 0"},
        {"FDRO", "bad magic number -- 1178882639"},
    };
    for (const auto& [content, line] : cases) {
        EXPECT_FALSE(CRDFReader(m_folder.write(content)).Init());
        EXPECT_TRUE(log.contains(line)) << line;
    }
    EXPECT_FALSE(CRDFReader(m_folder.path() + "missing").Init());
    EXPECT_TRUE(log.contains("error opening file '" + m_folder.path() + "missing' -- 2"));
}

}  // namespace
