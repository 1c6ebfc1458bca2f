#include "wire/deployment.h"

#include <gtest/gtest.h>

#include "config/ini_file_config_db.h"
#include "config/testing.h"
#include "host/testing.h"
#include "platform/folders.h"

namespace {

TEST(Deployment, isAServiceWhereTheInstallerSaysSo) {
    host::TestHost machine;
    machine.set({{"elevated", true}});
    const CPath file = CEnvironment::GetExeDir() / "settings.ini";
    std::remove(file.path().c_str());  // of a run that was interrupted
    EXPECT_FALSE(isServiceInstall());

    CINIFileConfigDB settings(file);
    settings.setInt("is_service", 2);
    EXPECT_FALSE(isServiceInstall());
    settings.setInt("is_service", 1);
    EXPECT_TRUE(isServiceInstall());
    machine.set({{"elevated", false}});
    EXPECT_FALSE(isServiceInstall());
    std::remove(file.path().c_str());
}

TEST(Deployment, keepsADiscoveryIdForEachAppliance) {
    host::TestHost machine;
    TestSite site{{"WWWHOST", "support.example.com"}};
    EXPECT_EQ(readRegistryDiscoveryId(), "");
    writeRegistryDiscoveryId("abc");
    EXPECT_EQ(readRegistryDiscoveryId(), "abc");
    site.set("WWWHOST", "other.example.com");
    EXPECT_EQ(readRegistryDiscoveryId(), "");
}

}  // namespace
