#include "host/accounts/domain_texts.h"

#include <gtest/gtest.h>

#include "text/hex.h"

namespace {

using namespace host::domain;

TEST(DomainTexts, areReadAsTheServersWriteThem) {
    const auto bytes = [](const char* digits) { return *fromHex(digits); };
    // The server's names repeat parts of each other, and a machine of no subnet has no site.
    const std::string names =
        "1700000000000000"
        "00112233445566778899aabbccddeeff"
        "04636f7270076578616d706c6500"
        "c018"
        "03646331c018"
        "04434f525000"
        "0344433100"
        "00";
    const struct {
        std::string text, expected;
    } cases[] = {
        {escaped("a*(\\"), "\\61\\2a\\28\\5c"},
        {guidText(bytes("33221100554477668899aabbccddeeff")),
         "{00112233-4455-6677-8899-aabbccddeeff}"},
        {guidText("short"), ""},
        {sidText(bytes("010500000000000515000000d2029649b168de3a0100000050040000")),
         "S-1-5-21-1234567890-987654321-1-1104"},
        {sidText(bytes("0105000000000005150000")), ""},
        {sidText(bytes("01ff000000000005")), ""},
        {dnsNameOf("CN=PC7,CN=Computers,dc=corp,DC=example"), "corp.example"},
        {partOf("CN=DC1,CN=Servers,CN=Berlin,CN=Sites,DC=corp", 2), "Berlin"},
        {partOf("CN=DC1", 2), ""},
        {siteIn(bytes((names + "044d61696e00"
                               "064265726c696e00")
                          .c_str())),
         "Berlin"},
        {siteIn(bytes((names + "044d61696e00"
                               "00")
                          .c_str())),
         "Main"},
        {siteIn(bytes((names + "044d61696e00"
                               "c0ff")
                          .c_str())),
         "Main"},
        {siteIn("short"), ""},
    };
    for (const auto& [text, expected] : cases)
        EXPECT_EQ(text, expected);
}

}  // namespace
