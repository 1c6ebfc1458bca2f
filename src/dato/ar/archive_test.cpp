/*
 * Pins down the archive format byte by byte, as text and as binary, and how the reader treats odd
 * or damaged input. The helper archive writes a value, expectForms compares both forms with the
 * expected ones and reads them back, and errorOf returns the message of a failed read. The
 * expected strings are the format itself: if one has to change, archives written earlier may no
 * longer be readable.
 */
#include <gmock/gmock.h>

#include "dato/ar/archive_text.h"
#include "dato/ar/type_name.h"
#include "host/testing.h"

namespace dato::ar {
namespace {

using testing::HasSubstr;
using Map = std::map<std::string, std::string>;

// Enumerations travel as int, so one value is negative to cover the sign.
enum Colour { Red, Green = 7, Unknown = -1 };

// Travels as its text.
struct Version {
    std::string text;
    std::string toString() const { return "v" + text; }
    // Drops the v that toString puts in front, so a round trip works only if both functions are
    // used.
    static Version fromString(const std::string& text) { return {text.substr(1)}; }
    bool operator==(const Version&) const = default;
};

template <class T>
std::string archive(const T& value, bool textMode = true) {
    // The prefix is empty, so a result begins with |L or |B.
    std::string text;
    Archiver out(text, "", textMode);
    out << value;
    return text;
}

template <class T>
std::string errorOf(const std::string& text) {
    return host::failureOf<UnarchiveError>([&] { unarchiveFromString<T>(text); });
}

// Both forms of the value; each reads back, and any part of it that lacks bytes is an error.
template <class T>
void expectForms(const T& value, const std::string& text, const std::string& binary) {
    for (const std::string& form : {"|L" + text, "|B" + binary}) {
        EXPECT_EQ(archive(value, form[1] == 'L'), form);
        EXPECT_EQ(unarchiveFromString<T>(form), value) << form;
        // A shortened form must throw or still give the whole value, never a different one. For
        // example, |L300| cut to |L30 has lost its delimiter and must not be read as 30.
        for (size_t size = 0; size < form.size(); ++size) {
            try {
                // Brackets at the end may be missing.
                EXPECT_EQ(unarchiveFromString<T>(form.substr(0, size)), value)
                    << form.substr(0, size);
            } catch (const UnarchiveError&) {
            }
        }
    }
}

// Takes numbers because a zero byte would end a plain literal. A value of -1 becomes the byte
// 0xFF.
std::string bytes(std::initializer_list<int> values) {
    return {values.begin(), values.end()};
}

TEST(Archive, hasATextAndABinaryFormOfEachValue) {
    // The length is 8 because ü takes two bytes. The literal is split after \x08, as the escape
    // would otherwise take the a for another hex digit.
    expectForms(std::string("a|b\\\t=ü"), "a\\|b\\\\\t=ü|",
                "\x08"
                "a|b\\\t=ü");
    expectForms(std::string(), "|", bytes({0}));
    expectForms(true, "1|", bytes({1}));
    // Binary numbers hold seven bits a byte, the highest first: 200 is 1 * 128 + 72, hence 0x81
    // 0x48, and 300 is 2 * 128 + 44, hence 0x82 0x2C.
    expectForms(uint8_t(200), "200|", bytes({0x81, 0x48}));
    expectForms(300, "300|", bytes({0x82, 0x2C}));
    // Negative numbers go through the unsigned type of the same width, so an int of -1 has the
    // same bytes as 4294967295. As int64_t it takes ten bytes instead of five.
    expectForms(-1, "-1|", bytes({0x8F, 0xFF, 0xFF, 0xFF, 0x7F}));
    expectForms(4294967295u, "4294967295|", bytes({0x8F, 0xFF, 0xFF, 0xFF, 0x7F}));
    expectForms(int64_t(-1), "-1|", bytes({0x81, -1, -1, -1, -1, -1, -1, -1, -1, 0x7F}));
    expectForms(uint64_t(1151), "1151|", bytes({0x88, 0x7F}));
    expectForms(Green, "7|", bytes({7}));
    expectForms(Unknown, "-1|", bytes({0x8F, 0xFF, 0xFF, 0xFF, 0x7F}));
    expectForms(std::vector<int>{1, 300}, "[2|1|300|]", bytes({2, 1, 0x82, 0x2C}));
    // Bytes in a vector are written as separate numbers, not as one string, so 255 takes two bytes
    // in binary.
    expectForms(std::vector<uint8_t>{0, 255}, "[2|0|255|]", bytes({2, 0, 0x81, 0x7F}));
    // Binary has a count and lengths where text has brackets, commas and escapes.
    expectForms(Map{{"a", "x|y"}, {"b", ""}}, "[2|(a|,x\\|y|)(b|,|)]",
                "\x02\x01"
                "a\x03x|y\x01"
                "b" +
                    bytes({0}));
    // An indicator comes first, and the value follows only if there is one.
    expectForms(std::optional<int>(5), "1|5|", bytes({1, 5}));
    expectForms(std::optional<int>(), "0|", bytes({0}));
    expectForms(DistinctType<int64_t, struct Tag>(60), "60|", bytes({60}));
    expectForms(Version{"2|1"}, "v2\\|1|", "\x04v2|1");
    expectForms(CGuid(), "|", bytes({0}));
    const std::string guid = "00112233-4455-6677-8899-aabbccddeeff";
    // The dollar sign is the length: its code is 36, as many characters as the GUID has.
    expectForms(CGuid::fromString(guid), guid + "|", "$" + guid);
}

TEST(Archive, takesAnyTextForANumber) {
    // Leading blanks and a plus sign are skipped, and reading stops at the first character that
    // isn't a digit. Text without digits gives 0.
    EXPECT_EQ(unarchiveFromString<int>("|L +12ab|"), 12);
    EXPECT_EQ(unarchiveFromString<int>("|Lnone|"), 0);
    // A number too large for int ends at its maximum, whereas 300 for a uint8_t wraps to 300 - 256
    // = 44.
    EXPECT_EQ(unarchiveFromString<int>("|L99999999999|"), 2147483647);
    EXPECT_EQ(unarchiveFromString<uint8_t>("|L300|"), 44);
    // The forms differ for a bool that is neither 0 nor 1: text takes 2 as true, binary as false.
    EXPECT_TRUE(unarchiveFromString<bool>("|L2|"));
    EXPECT_FALSE(unarchiveFromString<bool>("|B\x02"));
}

TEST(Archive, hasAFormOfPlainLetters) {
    const std::string text = archiveToBase64(std::string("a|\n"));
    EXPECT_EQ(text.find_first_of("|\\\n"), text.npos);
    // The reader needs no hint about the encoding: the leading 6 tells it from an archive that
    // starts with a pipe.
    EXPECT_EQ(unarchiveFromString<std::string>(text), "a|\n");
}

TEST(Archive, keepsTheFirstValueOfARepeatedKey) {
    // The second entry is read and dropped; a count of 2 with one entry left isn't an error.
    EXPECT_EQ(unarchiveFromString<Map>("|L[2|(a|,1|)(a|,2|)]"), (Map{{"a", "1"}}));
}

// The limit for memory would otherwise be the first to notice.
TEST(Archive, doesNotTrustCountsAndLengths) {
    EXPECT_THAT(errorOf<std::vector<int>>("|L[18446744073709551615|1|"),
                HasSubstr("failed to read"));
    EXPECT_THAT(errorOf<Map>("|L[18446744073709551615|("), HasSubstr("failed to read"));
    // The largest 64-bit number as a length. The error is reported at position 12, behind the two
    // characters |B and the ten bytes of the number.
    const std::string longest = bytes({0x81, -1, -1, -1, -1, -1, -1, -1, -1, 0x7F});
    EXPECT_THAT(errorOf<std::string>("|B" + longest + "abc"),
                HasSubstr("failed to read binary string value [near position 12 "));
    EXPECT_THAT(errorOf<std::vector<std::string>>("|B" + longest + "abc"),
                HasSubstr("failed to read binary string value"));
}

TEST(Archive, tellsWhatFailedAndWhere) {
    const std::string start = "error unarchiving -- ";
    EXPECT_EQ(errorOf<int>(""),
              start + "failed to parse prefix [near position 0 which is out of range: >= 0]");
    EXPECT_EQ(
        errorOf<int>("|"),
        start + "failed to read archive format [near position 1 which is out of range: >= 1]");
    // The position is that of the next byte to read, and the quote marks it with > and <. Here the
    // format letter has been consumed, so it points to the 1.
    EXPECT_EQ(errorOf<int>("|X1|"), start + "invalid log format: X [near position 2 '|X>1<|']");
    EXPECT_EQ(errorOf<std::string>("|L"), start +
                                              "failed to read delimited string value [near "
                                              "position 2 which is out of range: >= 2]");
    // The indicator lacks its delimiter, so the position stays at its start.
    EXPECT_EQ(errorOf<std::optional<int>>("|L1"),
              start +
                  "failed to read delimited std::optional indicator value [near position 2 "
                  "'|L>1<'  type: int]");
    // Ten bytes with the top bit set never reach the last byte of a number.
    EXPECT_EQ(errorOf<int>("|B" + std::string(10, '\xFF')).substr(0, 68),
              start + "failed to read binary value [near position 2 '|");

    std::string text = "|L12|ab";
    Unarchiver in(text);
    int number;
    in >> number;
    EXPECT_THROW(in >> number, UnarchiveError);
    // The first read consumed |L12| and so ended at 5. The failed one doesn't move the position,
    // because ab has no delimiter.
    EXPECT_EQ(in.position(), 5u);
    EXPECT_EQ(UnarchiveError(in, "x", &typeid(number)).what(),
              start + "x [near position 5 '|L12|>a<b'  type: int]");

    text = "|L" + std::string(30, 'a') + "|" + std::string(30, 'b');
    Unarchiver longer(text);
    std::string word;
    longer >> word;
    // Position 33 is 2 + 30 + 1. The quote keeps 20 characters on each side of the marked one,
    // here 19 times a and the pipe before it, with dots where text was cut off.
    EXPECT_EQ(UnarchiveError(longer, "x").what(), start + "x [near position 33 '..." +
                                                      std::string(19, 'a') + "|>b<" +
                                                      std::string(20, 'b') + "...']");
}

TEST(Archive, refusesABadGuid) {
    // The string itself can be read; turning it into a GUID is what fails, and that too must
    // arrive as an UnarchiveError.
    EXPECT_THROW(unarchiveFromString<CGuid>("|Lno guid|"), UnarchiveError);
}

TEST(Archive, escapesItsPrefix) {
    std::string text;
    Archiver out(text, "a|b");
    out << "x" << 1;
    // The pipe inside the prefix is escaped, so the first bare one ends it.
    EXPECT_EQ(text, "a\\|b|Lx|1|");

    Unarchiver in(text);
    EXPECT_EQ(in.prefix(), "a|b");
    std::string word;
    in >> word;
    EXPECT_EQ(word, "x");
}

TEST(Archive, namesTypesWithoutBlanks) {
    EXPECT_EQ(cppTypeName(typeid(std::string)), "std::string");
    EXPECT_EQ(cppTypeName(typeid(UnarchiveError)), "dato::ar::UnarchiveError");
    // The blank in "unsigned int" is taken out.
    EXPECT_EQ(cppTypeName(typeid(unsigned)), "unsignedint");
}

}  // namespace
}  // namespace dato::ar
