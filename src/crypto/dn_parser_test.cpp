/*
 * Runs the parser on whole names and looks at what comes out in three places: the returned pairs,
 * the calls to a listener and the lines of the log. Names with a fault must give no pairs at all.
 */
#include "crypto/dn_parser.h"

#include <gmock/gmock.h>

#include <stdexcept>

#include "log/testing.h"

using testing::ElementsAre;

namespace {

TEST(DNParser, readsNames) {
    // The first character separates whatever it is: "CN=Name" loses its C and gives the attribute
    // N. With ", C=US, O=Org Inc" the comma separates, and the space inside the last value stays.
    const std::pair<std::string, NameAttributes> cases[] = {
        {"/C=US/ST=State/O=Org/CN=Name",
         {{"C", "US"}, {"ST", "State"}, {"O", "Org"}, {"CN", "Name"}}},
        {", C=US, O=Org Inc", {{"C", "US"}, {"O", "Org Inc"}}},
        {"CN=Name", {{"N", "Name"}}},
        {"/O=\"Org/Inc\"/CN=Name", {{"O", "Org/Inc"}, {"CN", "Name"}}},
        {"/O=Org\\/Inc", {{"O", "Org\\/Inc"}}},
        {"/O=a\\\"b", {{"O", "a\\\"b"}}},
        {"/2.5.4.3=a/OID.2.5.4.3=b", {{"2.5.4.3", "a"}, {"OID.2.5.4.3", "b"}}},
        {"/CN=/O=x", {{"CN", "O=x"}}},
        {"/O=a\tb", {{"O", "a\tb"}}},
    };
    for (const auto& [text, expected] : cases)
        EXPECT_EQ(DNParser(text).parse(), expected) << text;
}

TEST(DNParser, givesNothingForMalformedNames) {
    for (const std::string text : {"", "/", "/C=US/", "/C=US/ ", "/C=", "/C", "/=x", "/C_D=x",
                                   "/C=x\\", "/O=\"Org", "/O=\"Org\"", "/O=\"Org\"x/C=US",
                                   "/O=Or\"g", "/O=\xc3\x84", "/O=a\x01", "/a.b=x", "/.1=x"})
        EXPECT_EQ(DNParser(text).parse(), NameAttributes()) << text;
    EXPECT_THROW(DNParser("/oid.=x").parse(), std::out_of_range);
}

TEST(DNParser, saysWhatIsWrong) {
    const tavlo::TestLog log;
    log.configure(
        "[tavlo/a]\noutput=agent.log\ncategory.UTIL=Error\nannouncements=0\ninclude_prefix=0\n");
    struct : DNParserListener {
        void invalidName() override { told += "name "; }
        void unableToParse(char character, size_t position) override {
            // Adding the character to a string first makes this text and not a sum of numbers.
            told += character + std::to_string(position) + ' ';
        }
        void invalidAttribute(const std::string& attribute) override { told += attribute + ' '; }
        void invalidValue(const std::string& value) override { told += value + ' '; }
        std::string told;
    } listener;
    // The fourth name has two faults and both are told, the attribute before the value. The empty
    // text adds nothing.
    for (const char* text : {"/C", "/C_D=x", "/O=\"Org\"x/C=US", "/a.b=x/O=a\"b", ""})
        DNParser(text, &listener).parse();
    // In the third name the closing quote is at 7 and the x at 8: the character told is the one
    // behind the quote, the position that of the quote.
    EXPECT_EQ(listener.told, "name _2 x7 a.b a\"b ");
    EXPECT_THAT(log.lines(),
                ElementsAre("Invalid name: /C.", "Unable to parse name: /C_D=x char: _ at: 2.",
                            "Unable to parse name: /O=\"Org\"x/C=US char: x at: 7.",
                            "Invalid attribute: a.b.", "Invalid value: a\"b."));
}

}  // namespace
