#include "agent/update/upgrade_logic.h"

#include <gtest/gtest.h>

TEST(UpgradeLogic, goesByThePatchOfThePlatformFirst) {
    const FennorVersion own{"25.1", "r1", "d1"};
    const FennorVersion other{"25.1", "r1", "d2"};
    const struct {
        FennorVersion server;
        std::map<std::string, std::string> patches;
        bool upgrades;
    } cases[] = {
        {own, {}, false},
        {own, {{"os", "r1"}}, false},
        {own, {{"os", "r2"}}, true},
        {other, {}, true},
        {other, {{"OS", "r1"}}, true},
        {other, {{"os", "r1"}}, false},
        {other, {{"os", "r2"}}, true},
    };
    for (const auto& [server, patches, upgrades] : cases)
        EXPECT_EQ(FennorUpgradeLogic::shouldUpgrade(server, own, patches, "os"), upgrades);
}
