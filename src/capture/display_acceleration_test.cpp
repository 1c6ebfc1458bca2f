#include "capture/display_acceleration.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "config/registry_config_db.h"
#include "host/testing.h"

namespace {

using Effect = nspw::DesktopEffectHardwareAcceleration;
using testing::IsEmpty;

constexpr auto runOnce = "Software\\Microsoft\\Windows\\CurrentVersion\\RunOnce";
constexpr auto devices = "HARDWARE\\DEVICEMAP\\VIDEO";

class DisplayAcceleration : public testing::Test {
protected:
    DisplayAcceleration() {
        for (const char* number : {"0", "1", "2"})
            machineKey.setValue(std::string("\\Device\\Video") + number,
                                std::string("\\REGISTRY\\Machine\\Card") + number, devices);
        machineKey.setValue("\\Device\\Video3", "\\Registry\\User\\Card0", devices);
        machineKey.setInt("Acceleration.Level", 2, "Card1");
        machineKey.setInt("Acceleration.Level", 5, "Card2");  // by the user's choice
    }
    std::string level(const char* card) {
        return machineKey.getValue("Acceleration.Level", "none", card);
    }
    std::string command(const std::string& number) {
        return machineKey.getValue(
            "Olvane Hardware Acceleration Restore [\\Device\\Video" + number + "]", "", runOnce);
    }

    const host::TestHost machine;
    CRegistryConfigDB machineKey{host::Hive::LocalMachine, "", CRegistryConfigDB::Writable};
};

TEST_F(DisplayAcceleration, IsLowWhileAnybodyHoldsIt) {
    auto first = Effect::acquire();
    EXPECT_EQ(first, Effect::acquire());
    EXPECT_EQ(level("Card0") + level("Card1") + level("Card2"), "555");
    EXPECT_EQ(command("0"), "reg.exe delete HKLM\\Card0 /v Acceleration.Level /f");
    EXPECT_EQ(command("1"),
              "reg.exe add HKLM\\Card1 /f /v Acceleration.Level /t REG_DWORD /d 2 /f");
    EXPECT_EQ(command("2"), "");
    EXPECT_EQ(command("3"), "");

    first.reset();
    EXPECT_EQ(level("Card0"), "none");
    EXPECT_EQ(level("Card1"), "2");
    EXPECT_EQ(level("Card2"), "5");
    EXPECT_THAT(machineKey.listKeys(runOnce), IsEmpty());
    EXPECT_THAT(machineKey.listKeys("Card0"), IsEmpty());
}

}  // namespace
