/*
 * Tests the conversions of secrets and the reader of a map of them, with valid texts and with
 * damaged ones.
 */
#include "security/secure_text.h"

#include <gtest/gtest.h>

namespace {

using Scope = SecureBuffer::ClearTextScope;

std::string narrowed(std::u16string text) {
    const auto bytes = secureWideToUtf8(SecureBuffer::fromBytes(text.data(), text.size() * 2));
    return {bytes.begin(), bytes.end()};
}

TEST(SecureText, convertsBothWays) {
    std::string text = "pässword";
    const SecureBuffer wide = secureUtf8ToWide(text.data(), text.size());
    EXPECT_EQ(text, std::string(text.size(), '\0'));
    // Eight letters and a NUL make 9 units of 2 bytes.
    EXPECT_EQ(wide.size(), 18u);
    EXPECT_EQ(Scope(wide).wideText(), u"pässword");

    EXPECT_EQ(narrowed(u"pä"), std::string("pä\0", 4));
    // A NUL that is already there isn't doubled.
    EXPECT_EQ(narrowed(std::u16string(u"pä\0", 3)), std::string("pä\0", 4));
    EXPECT_EQ(narrowed(u""), "");
}

TEST(SecureText, refusesInvalidTexts) {
    std::string text = "abc\xff";
    EXPECT_EQ(secureUtf8ToWide(text.data(), text.size()).size(), 0u);
    EXPECT_EQ(text, std::string(4, '\0'));
    // The first half of a surrogate pair without its second.
    EXPECT_THROW(narrowed(std::u16string(1, 0xD800)), std::exception);
}

TEST(SecureText, readsAMapOfSecrets) {
    // \; and \0 stand for a semicolon and a NUL. The second 7 is ignored, and 9 is dropped for its
    // lone backslash, which leaves 7 and -3.
    std::string text = "7=a\\;b\\0;-3=;7=again;9=c\\";
    const auto map = escapedSecureBufferToIdMap(SecureBuffer::fromBytes(text.data(), text.size()));
    ASSERT_EQ(map.size(), 2u);
    EXPECT_EQ(Scope(map.at(7)).bytes(), std::string("a;b\0", 4));
    EXPECT_EQ(map.at(7).protectionLevel(), 1);
    EXPECT_EQ(map.at(-3).size(), 0u);
}

}  // namespace
