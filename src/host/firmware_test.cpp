#include "host/firmware.h"

#include <gtest/gtest.h>

#include "host/testing.h"

using host::Error;

using namespace std::string_literals;

TEST(Firmware, tableBeginsWithItsVersionAndLength) {
    const std::string structures(0x123, 'x');
    const struct {
        std::string entry;
        std::string head;
    } cases[] = {
        {"_SM3_\0\0\3\4\5"s + std::string(14, '\0'), "\0\3\4\0\x23\1\0\0"s},
        {"_SM_\0\0\2\7"s + std::string(22, '\0') + "\x27", "\0\2\7\x27\x23\1\0\0"s},
    };
    for (const auto& [entry, head] : cases) {
        host::TestHost machine;
        machine.system("/sys/firmware/dmi/tables/smbios_entry_point", entry);
        machine.system("/sys/firmware/dmi/tables/DMI", structures);
        const auto table = host::smbiosTable();
        ASSERT_TRUE(table) << table.code();
        EXPECT_EQ(*table, head + structures);
    }
}

TEST(Firmware, missingOrCutShort) {
    host::TestHost machine;
    EXPECT_EQ(host::smbiosTable().code(), Error::NotFound);
    machine.system("/sys/firmware/dmi/tables/DMI", "x");
    machine.system("/sys/firmware/dmi/tables/smbios_entry_point", "_SM_\0\0\2\7"s);
    EXPECT_EQ(host::smbiosTable().code(), Error::BadData);
}
