#include "agent/endpoint/smbios.h"

#include <gtest/gtest.h>

#include "host/testing.h"
#include "log/testing.h"

using namespace std::string_literals;

namespace {

const std::string uuid = "\x00\x11\x22\x33\x44\x55\x66\x77\x88\x99\xAA\xBB\xCC\xDD\xEE\xFF"s;
const std::string uuidText = "33221100-5544-7766-8899-aabbccddeeff";

// With a header that tells the length, and texts behind it.
std::string structure(uint8_t type, const std::string& fixed, const std::string& texts = "\0"s) {
    return std::string{char(type), char(4 + fixed.size()), 1, 0} + fixed + texts + "\0"s;
}
std::string systemInformation(const std::string& id) {
    return structure(1, "\1\2\0\0"s + id + "\6\0\0"s, "Maker\0PC7\0"s);
}

TEST(SystemUuid, isFoundInTheFirmwaresTable) {
    const std::string bios = structure(0, "\1\2\0\0"s, "Maker\0"s), end = structure(127, "");
    const std::string whole = bios + systemInformation(uuid) + end;
    const std::string noTable = "failed to find system info table";
    const std::string badTable = "failed to parse DMI/SMBIOS data";
    const struct {
        std::string version;
        std::string structures;
        std::string expected;
        std::string logged;
    } cases[] = {
        {"\2\7"s, whole, uuidText, "DMI/SMBIOS version: 0x207"},
        {"\3\4"s, whole, uuidText, "DMI/SMBIOS version: 0x300"},
        {"\2\0"s, whole, "", noTable},
        {"\2\x09"s, whole, "", badTable},
        {"\1\2"s, whole, "", badTable},
        {"\2\7"s, bios + end + systemInformation(uuid), "", noTable},
        // Older makers leave the id away. Others don't fill it in.
        {"\2\7"s, structure(1, "\1\2\0\0"s) + systemInformation(uuid), uuidText, ""},
        {"\2\7"s, systemInformation(std::string(16, '\0')), "", "no system UUID"},
        {"\2\7"s, systemInformation(std::string(16, '\xFF')), "", "no system UUID"},
        // Cut short, and lengths that lead nowhere.
        {"\2\7"s, "", "", noTable},
        {"\2\7"s, bios + "\1\x1B"s, "", noTable},
        {"\2\7"s, (bios + systemInformation(uuid)).substr(0, bios.size() + 23), "", noTable},
        {"\2\7"s, bios.substr(0, bios.size() - 2), "", noTable},
        {"\2\7"s, "\0\0\0\0\0\0"s + systemInformation(uuid), "", noTable},
    };
    for (const auto& [version, structures, expected, logged] : cases) {
        SCOPED_TRACE(testing::PrintToString(version + structures));
        host::TestHost machine;
        machine.system("/sys/firmware/dmi/tables/smbios_entry_point",
                       "_SM3_\0\0"s + version + std::string(15, '\0'));
        machine.system("/sys/firmware/dmi/tables/DMI", structures);
        const tavlo::Capture log(tavlo::Category::UTIL);
        EXPECT_EQ(getSmbiosSystemUuid(), expected);
        EXPECT_TRUE(log.contains(logged)) << testing::PrintToString(log.texts());
    }
}

}  // namespace
