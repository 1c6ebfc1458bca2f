#include "app/application_context.h"

#include <gtest/gtest.h>

#include "config/ini_file_config_db.h"
#include "config/testing.h"
#include "host/testing.h"
#include "platform/environment.h"
#include "platform/folders.h"

namespace {

TEST(ApplicationContext, emptiesTheCacheOfAnotherBuild) {
    const host::TestHost machine;
    TestSite site;
    setupAppDataDir(machine.path() + "data");
    CINIFileConfigDB settings(machine.path() + "settings.ini");
    CFennorConnectionFactory factory(settings, nullptr, 's');
    EXPECT_THROW(dharl::ApplicationContext(settings, factory), std::runtime_error);

    site.set("COMPANY", "acme");
    const CDir cache = CEnvironment::GetCacheDir();
    CDir(cache / "folder").create();
    CPath::touch(cache / "folder/file");
    const auto entriesAfterStart = [&] {
        const dharl::ApplicationContext context(settings, factory);
        EXPECT_EQ(settings.getValue("lastVersion"), CEnvironment::GetBuildVersion());
        return CPath::listEntries(cache).size();
    };
    EXPECT_EQ(entriesAfterStart(), 1u);
    EXPECT_EQ(entriesAfterStart(), 1u);
    settings.setValue("lastVersion", "0.9");
    EXPECT_EQ(entriesAfterStart(), 0u);
    EXPECT_TRUE(cache.exists());
}

}  // namespace
