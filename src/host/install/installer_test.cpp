#include "host/install/installer.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "host/named_lock.h"
#include "host/testing.h"

using namespace std::chrono_literals;
using host::Error;
namespace installer = host::installer;

namespace {

class Installer : public testing::Test {
protected:
    Installer() {
        write("package", "#!/bin/sh\necho \"$@\"\nexit ${CODE:-0}\n");
        write("products.json", R"({"{A-B}": {"LocalPackage": "/cache/a.msi",
                                             "remove": ["/bin/echo", "removed"]}})");
    }

    std::string path(const std::string& name) const { return m_machine.path() + name; }
    void write(const std::string& name, const std::string& content) const {
        std::ofstream(path(name)) << content;
    }
    std::string read(const std::string& name) const { return host::contentOf(path(name)); }

    host::TestHost m_machine;
};

TEST_F(Installer, runsPackagesAndRemovalsWithTheirProperties) {
    const auto installed = installer::run({"msiexec.exe", "/qn", "/l*v", path("log"), "/i",
                                           path("package"), "PREV=\"\"", "DIR=a b", "stray"});
    EXPECT_EQ(installed.code, 0u);
    EXPECT_EQ(installed.output, "PREV= DIR=a b\n");
    EXPECT_EQ(read("log"), installed.output);

    // A removal does without its log.
    const auto removed = installer::run(
        {"msiexec.exe", "/qn", "/l*v", path("no/log"), "/x", "{A-B}", "ALLUSERS=\"\""});
    EXPECT_EQ(removed.code, 0u);
    EXPECT_EQ(removed.output, "removed ALLUSERS=\n");
}

TEST_F(Installer, succeedsWithMoreOutputThanAnybodyReads) {
    write("package", "#!/bin/sh\nhead -c 17000000 /dev/zero\n");
    EXPECT_EQ(installer::run({"msiexec.exe", "/i", path("package")}).code, 0u);
}

TEST_F(Installer, saysWhyItFailed) {
    const auto codeOf = [](std::vector<std::string> arguments) {
        arguments.insert(arguments.begin(), "msiexec.exe");
        return installer::run(arguments).code;
    };
    EXPECT_EQ(codeOf({"/x", "{C-D}"}), Error::ProductUnknown);
    EXPECT_EQ(codeOf({"/x", "", "ALLUSERS=\"\""}), Error::ProductUnknown);
    EXPECT_EQ(codeOf({"/i", path("missing")}), Error::PackageUnreadable);
    EXPECT_EQ(codeOf({"/l*v", path("no/log"), "/i", path("package")}),
              Error::InstallationLogFailed);
    write("package", "#!/bin/sh\nexit 3\n");
    EXPECT_EQ(codeOf({"/i", path("package")}), Error::InstallationFailed);
    {
        const auto other = host::InstanceLock::take("installer", host::InstanceLock::Reach::System);
        EXPECT_EQ(codeOf({"/i", path("package")}), Error::InstallerBusy);
    }
    m_machine.set({{"fail", {{"installer.run", {0, 3010}}}}});
    EXPECT_EQ(codeOf({"/i", path("package")}), Error::InstallationFailed);
    EXPECT_EQ(codeOf({"/i", path("package")}), Error::RestartNeeded);
}

TEST_F(Installer, goesOnWhenNobodyWaits) {
    write("package", "#!/bin/sh\nsleep 0.1\necho done\n");
    const std::vector<std::string> install = {"msiexec.exe", "/l*v", path("log"), "/i",
                                              path("package")};
    const auto isDone = [&] {
        for (int i = 0; i < 3000 && read("log").empty(); ++i)
            std::this_thread::sleep_for(10ms);
        return read("log") == "done\n" && std::filesystem::remove(path("log"));
    };
    EXPECT_EQ(installer::run(install, {0ms}).code, Error::TimedOut);
    EXPECT_TRUE(isDone());
    // It may still hold its lock.
    while (!host::InstanceLock::take("installer", host::InstanceLock::Reach::System))
        std::this_thread::sleep_for(10ms);
    EXPECT_EQ(installer::start(install), 0u);
    EXPECT_TRUE(isDone());
}

TEST_F(Installer, knowsProducts) {
    EXPECT_EQ(*installer::property("{A-B}", "LocalPackage"), "/cache/a.msi");
    EXPECT_EQ(installer::property("{A-B}", "PackageName").code(), Error::NotFound);
    EXPECT_EQ(installer::property("{C-D}", "LocalPackage").code(), Error::ProductUnknown);
    using installer::Context;
    EXPECT_TRUE(installer::source("{A-B}", Context::Machine, "LocalPackage"));
    EXPECT_EQ(installer::source("{A-B}", Context::User, "LocalPackage").code(),
              Error::ProductUnknown);
}

}  // namespace
