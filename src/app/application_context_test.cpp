#include "app/application_context.h"

#include <gtest/gtest.h>

#include "config/ini_file_config_db.h"
#include "config/testing.h"
#include "host/testing.h"
#include "platform/environment.h"
#include "platform/folders.h"
#include "runtime/testing.h"

namespace {

class ApplicationContext : public testing::Test {
protected:
    ApplicationContext() { setupAppDataDir(m_machine.path() + "data"); }

    const host::TestHost m_machine;
    TestSite m_site;
    TestContext m_context;
    CINIFileConfigDB m_settings{m_machine.path() + "settings.ini"};
    CFennorConnectionFactory m_factory{m_settings, nullptr, 's'};
};

TEST_F(ApplicationContext, emptiesTheCacheOfAnotherBuild) {
    EXPECT_THROW(dharl::ApplicationContext(m_context, m_settings, m_factory), ErrorMessage);

    m_site.set("COMPANY", "acme");
    const CDir cache = CEnvironment::GetCacheDir();
    CDir(cache / "folder").create();
    CPath::touch(cache / "folder/file");
    const auto entriesAfterStart = [&] {
        const dharl::ApplicationContext context(m_context, m_settings, m_factory);
        EXPECT_EQ(m_settings.getValue("lastVersion"), CEnvironment::GetBuildVersion());
        return CPath::listEntries(cache).size();
    };
    EXPECT_EQ(entriesAfterStart(), 1u);
    EXPECT_EQ(entriesAfterStart(), 1u);
    m_settings.setValue("lastVersion", "0.9");
    EXPECT_EQ(entriesAfterStart(), 0u);
    EXPECT_TRUE(cache.exists());
}

// Understands an option with one value.
struct Option : CommandLineArgumentHandler {
    explicit Option(std::string option) : name(std::move(option)) {}

    bool handle(int& index, const CCmdLineArgs& arguments) override {
        if (arguments[size_t(index)] != name)
            return false;
        values.push_back(arguments.at(size_t(++index)));
        return true;
    }

    const std::string name;
    std::vector<std::string> values;
};

TEST_F(ApplicationContext, offersArgumentsToWhoeverUnderstandsThem) {
    m_site.set("COMPANY", "acme");
    dharl::ApplicationContext context(m_context, m_settings, m_factory);
    const auto first = std::make_shared<Option>("--a"), second = std::make_shared<Option>("--a"),
               other = std::make_shared<Option>("--b");
    context.addCommandLineArgumentHandler(std::make_shared<Option>("--a"));  // gone at once
    for (const auto& handler : {first, second, other})
        context.addCommandLineArgumentHandler(handler);
    context.handleCommandLine({"--a", "--a", "--b", "--c", "--b", "1"});
    EXPECT_EQ(first->values, std::vector<std::string>{"--b"});
    EXPECT_TRUE(second->values.empty());
    EXPECT_EQ(other->values, std::vector<std::string>{"1"});
}

}  // namespace
