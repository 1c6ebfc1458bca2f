#include "wire/session_start_info.h"

#include <gtest/gtest.h>

#include "host/process.h"
#include "host/testing.h"
#include "text/strings.h"
#include "wire/disguised_fields.h"

namespace {

SupportSessionStartInfo example() {
    SupportSessionStartInfo info;
    info.quietMode = QuietMode::fromInt(2);
    info.headerNumber = 7;
    info.key = "AZ az\t09~!";
    info.startType = SupportSessionStartType::IssueSubmission;
    info.cbFlag = true;
    info.proxy = {{net::ProxyServer::Socks5, {"Proxy", 1080}}, "Ada", "Pa=s;S"};
    return info;
}

TEST(SupportSessionStartInfo, reachesAnotherProgramWhateverBecomesOfItsLetters) {
    const std::string peer = host::builtFile("peer");
    for (const std::string& text :
         {example().encode(), toLower(example().encode()), toUpper(example().encode())}) {
        const auto output = host::run({peer, "start-info", text});
        ASSERT_TRUE(output);
        EXPECT_EQ(output->text, "27 AZ az\t09~! 301 pl=socks5://Proxy:1080;pu=Ada;pw=Pa=s\\;S");
    }
}

TEST(SupportSessionStartInfo, isDisguised) {
    // The appliance and the session client have to read it.
    SupportSessionStartInfo info;
    info.key = "AHIZ a";
    EXPECT_EQ(info.encode(), "110/y\x01\x08\x0E\x1F %w1y60w>y");
}

TEST(SupportSessionStartInfo, carriesItsTypeAndFlags) {
    const auto decode = [](const wire::Fields& fields) {
        return SupportSessionStartInfo::decode("110" + wire::disguiseFields(fields)).value();
    };
    const std::pair<const char*, int> types[] = {
        {"callback_button_queue", 0},
        {"sk", 1},
        {"session_key", 1},
        {"is", 3},
        {"web_vorla", 14},
        {"unknown", 2},
        {"", 2},
    };
    for (const auto& [name, type] : types)
        EXPECT_EQ(int(decode({{"k", ""}, {"m", name}}).startType), type) << name;

    const auto info = decode({{"k", "x"}, {"pa", "1"}, {"cb", "11"}, {"pw", "y"}, {"new", "z"}});
    EXPECT_TRUE(info.paFlag);
    EXPECT_FALSE(info.cbFlag);
    EXPECT_EQ(info.proxy, ManualProxyInfo());
    EXPECT_EQ(info.encode(),
              "110" + wire::disguiseFields({{"k", "x"}, {"m", "rl"}, {"pa", "1"}, {"z", ""}}));
}

TEST(SupportSessionStartInfo, namesTheTypes) {
    EXPECT_EQ(supportSessionStartTypeName(SupportSessionStartType::SessionKey), "session_key");
    EXPECT_EQ(supportSessionStartTypeName(SupportSessionStartType(15)), std::nullopt);
    for (const auto& [name, code] : {std::pair("issue_submission", "is"), {"harlen", "harlen"}}) {
        EXPECT_EQ(abbreviateSupportSessionStartTypeName(name), code);
        EXPECT_EQ(expandSupportSessionStartTypeName(code), name);
    }
}

TEST(QuietMode, isNormalForTextsThatAreNone) {
    const struct {
        std::string text;
        int mode;
        bool ok;
    } cases[] = {{" 2x", 2, true}, {"7", 0, true}, {"x", 0, false}, {"99999999999", 0, false}};
    for (const auto& [text, mode, isNumber] : cases) {
        bool ok = !isNumber;
        EXPECT_EQ(QuietMode::fromString(text, &ok).toInt(), mode) << text;
        EXPECT_EQ(ok, isNumber) << text;
    }
}

TEST(SupportSessionStartInfo, refusesWhatItCannotRead) {
    const std::string fields = wire::disguiseFields({{"k", "x"}});
    for (const std::string& text :
         {std::string(), std::string("110"), "210" + fields,
          "110" + wire::disguiseFields({{"m", "sk"}}), std::string("110\0", 4) + fields})
        EXPECT_FALSE(SupportSessionStartInfo::decode(text)) << text;

    const auto odd = SupportSessionStartInfo::decode("1xy" + fields + std::string("\0junk", 5));
    ASSERT_TRUE(odd);
    EXPECT_EQ(odd->headerNumber, 0);
    EXPECT_EQ(odd->quietMode, QuietMode());
    EXPECT_EQ(odd->key, "x");
}

}  // namespace
