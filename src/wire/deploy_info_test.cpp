#include "wire/deploy_info.h"

#include <gtest/gtest.h>

#include "wire/disguised_fields.h"

namespace {

std::string encode(const wire::Fields& fields) {
    return "1" + wire::disguiseFields(fields);
}

TEST(HarlenClientDeployInfo, isReadFromItsParameter) {
    const auto info =
        decodeDeployTimeInfo(encode({{"k", "Key"}, {"md", " 30x"}, {"pl", "proxy"}, {"pw", "X"}}));
    ASSERT_TRUE(info);
    EXPECT_EQ(info->authKey, "Key");
    EXPECT_EQ(info->maxOfflineDays, 30);
    EXPECT_EQ(info->proxy, (ManualProxyInfo{{net::ProxyServer::Http, {"proxy", 80}}, "", "X"}));

    for (const std::string& text :
         {std::string("1"), encode({{"md", "30"}}), "2" + encode({{"k", ""}})})
        EXPECT_FALSE(decodeDeployTimeInfo(text)) << text;
}

// The key would be lost with the rest.
TEST(HarlenClientDeployInfo, forgivesABadNumberOfDays) {
    for (const char* days : {"0", "-5", "", "many", "2147483648", "99999999999999999999"}) {
        const auto info = decodeDeployTimeInfo(encode({{"k", "Key"}, {"md", days}}));
        ASSERT_TRUE(info);
        EXPECT_EQ(info->maxOfflineDays, 180) << days;
    }
}

}  // namespace
