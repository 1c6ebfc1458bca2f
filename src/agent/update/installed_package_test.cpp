#include "agent/update/installed_package.h"

#include <gtest/gtest.h>

#include <fstream>

#include "host/files.h"
#include "host/testing.h"
#include "platform/path.h"

namespace {

TEST(InstalledPackage, isPutBackFromTheCopy) {
    const host::TestHost machine;
    const std::string cached = machine.path() + "cached.msi";
    const std::string source = machine.path() + "media/usb/setup.msi";
    const std::string copy = machine.path() + "copy.msi";
    std::ofstream(copy) << "package";
    const std::string products = R"({"{P}": {"LocalPackage": ")" + cached +
                                 R"(", "LastUsedSource": "n;1;)" + machine.path() +
                                 R"(media/usb", "PackageName": "setup.msi"}})";
    std::ofstream(machine.path() + "products.json") << products;
    std::ofstream(host::folder(host::Folder::UserData) + "../products.json") << products;

    restoreInstalledPackage("{P}", machine.path() + "missing", true);
    restoreInstalledPackage("{Q}", copy, true);
    EXPECT_FALSE(CPath::existsPath(cached));
    restoreInstalledPackage("{P}", copy, false);
    EXPECT_TRUE(CPath::existsPath(source));
    EXPECT_FALSE(CPath::existsPath(cached));
    restoreInstalledPackage("{P}", copy, true);
    EXPECT_TRUE(CPath::existsPath(cached));
}

}  // namespace
