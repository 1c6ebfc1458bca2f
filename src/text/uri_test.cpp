#include "text/uri.h"

#include <gmock/gmock.h>

using net::uri;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Optional;
using testing::Pair;

TEST(Uri, HasItsParts) {
    const uri full("HTTPS://me:x@[::1]:8443/a%20b/c;d?k=v?#end/?");
    EXPECT_EQ(full.scheme, "https");
    EXPECT_THAT(full.userInfo, Optional(std::string("me:x")));
    EXPECT_THAT(full.host, Optional(std::string("[::1]")));
    EXPECT_THAT(full.port, Optional(std::string("8443")));
    EXPECT_EQ(full.path, "/a%20b/c;d");
    EXPECT_THAT(full.query, Optional(std::string("k=v?")));
    EXPECT_THAT(full.fragment, Optional(std::string("end/?")));

    const uri bare("mailto:a@b");
    EXPECT_EQ(bare.path, "a@b");
    EXPECT_FALSE(bare.userInfo || bare.host || bare.port || bare.query || bare.fragment);

    const uri noPort("x://[fe80::1]");
    EXPECT_THAT(noPort.host, Optional(std::string("[fe80::1]")));
    EXPECT_FALSE(noPort.port);
}

TEST(Uri, RefusesOtherTexts) {
    for (const char* text : {"", "name", ":a", "1a:b", "a b:c", "a:b c", "a:%2", "a:%+1",
                             "http://h:8o/", "http://[::1", "http://a:b:1/", "http://a@b@c/",
                             "a:b#c#d", "a:\xC3\xA4", "a:<b>", "//host/path"}) {
        try {
            uri parsed(text);
            ADD_FAILURE() << text;
        } catch (const net::uri_syntax_error& error) {
            EXPECT_EQ(error.code().value(), 1);
            EXPECT_STREQ(error.what(), "Unable to parse URI string.");
        }
    }
}

TEST(Uri, DecodesThePairsOfTheQuery) {
    EXPECT_THAT(uri("a:?k=1&k=%3D%26=+&&%6B&=v").queryPairs(),
                ElementsAre(Pair("k", "1"), Pair("k", "=&=+"), Pair("k", ""), Pair("", "v")));
    EXPECT_THAT(uri("a:b").queryPairs(), IsEmpty());
    EXPECT_THAT(uri("a:b?").queryPairs(), IsEmpty());

    const std::pair<const char*, int> cases[] = {
        {"a:?k=%", 10}, {"a:?k=%4", 10}, {"a:?%4&b=1", 10}, {"a:?k=%4g", 11}, {"a:?k=%-1", 11}};
    for (const auto& [text, code] : cases) {
        try {
            uri(text).queryPairs();
            ADD_FAILURE() << text;
        } catch (const net::percent_decoding_error& error) {
            EXPECT_EQ(error.code().value(), code) << text;
        }
    }
}
