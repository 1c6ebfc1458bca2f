#include "platform/environment.h"

#include <gtest/gtest.h>
#include <openssl/crypto.h>

#include <filesystem>

#include "host/named_lock.h"
#include "host/registry.h"
#include "host/testing.h"
#include "platform/command_line_args.h"
#include "platform/folders.h"

using namespace CEnvironment;

TEST(Environment, comparesSystemTypes) {
    EXPECT_TRUE(IsOSAtLeast(Windows8, Windows10));
    EXPECT_TRUE(IsOSAtLeast(Windows10, Windows10));
    EXPECT_FALSE(IsOSAtLeast(Windows10, Windows8));
    EXPECT_FALSE(IsOSAtLeast(Windows7, OSTypeValue(0x24180101))) << "another family";
    EXPECT_FALSE(IsOSAtLeast(Windows7, Unknown));

    EXPECT_TRUE(IsOSType(0x44ffffff, OSTypeValue(0x44120101)));
    EXPECT_FALSE(IsOSType(0x121004ff, Windows10));
    EXPECT_FALSE(IsOSType(0, Windows10));
    EXPECT_FALSE(IsOSType(0x44ffffff, Unknown));
}

TEST(Environment, knowsAServerWithoutShell) {
    const host::TestHost machine;
    EXPECT_FALSE(GetServerLevel());
    auto key = host::RegistryKey::open(
        host::Hive::LocalMachine,
        "Software\\Microsoft\\Windows NT\\CurrentVersion\\Server\\ServerLevels",
        host::Open::Create);
    ASSERT_TRUE(key);
    key->setValue("ServerCore", {4, "1"});
    EXPECT_TRUE(GetServerLevel());
    key->setValue("Server-Gui-Shell", {4, "1"});
    EXPECT_FALSE(GetServerLevel());
    key->setValue("NanoServer", {4, "1"});
    EXPECT_TRUE(GetServerLevel());
}

TEST(Environment, asksAboutTheSessionOfThisProcess) {
    host::TestHost machine;
    setenv("XDG_SESSION_ID", "3", 1);
    machine.set({{"consoleSession", 2},
                 {"sessions",
                  {{{"id", 1}, {"user", "root"}, {"greeter", true}},
                   {{"id", 2}, {"user", "root"}, {"idle", true}},
                   {{"id", 3}, {"user", "root"}, {"locked", true}, {"remote", true}}}}});
    EXPECT_TRUE(CEnvironmentUser::IsUserLoggedIn());
    EXPECT_FALSE(IsConsoleSession());
    EXPECT_FALSE(CEnvironmentUser::IsSessionIdle());
    EXPECT_TRUE(CEnvironmentUser::IsWindowsSessionLocked());
    EXPECT_FALSE(CEnvironmentUser::IsLoginScreenActive());
    EXPECT_TRUE(CEnvironmentUser::IsRemoteSession());

    machine.set({{"consoleSession", 3}});
    EXPECT_TRUE(IsConsoleSession());

    setenv("XDG_SESSION_ID", "2", 1);
    EXPECT_FALSE(IsConsoleSession());
    machine.set({{"consoleSession", 1}});
    EXPECT_TRUE(IsConsoleSession()) << "locked by the login screen";
    EXPECT_FALSE(CEnvironmentUser::IsUserLoggedIn());
}

// A thread that nobody waits for may still ask when main() has returned.
TEST(EnvironmentDeathTest, answersUntilTheProcessHasEnded) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    static const auto ask = [] {
        GetServerLevel();
        GetExePath().exists();
        GetAppDataDir().exists();
        FilePerms::ownerOnly().rule();
        CCmdLineArgs::current().find("x");
        host::NamedMutex mutex("x");
        const auto held = mutex.hold();
        host::forcedFailure("x");
    };
    struct AsksAtTheVeryEnd {
        ~AsksAtTheVeryEnd() { ask(); }
    };
    EXPECT_EXIT(
        {
            OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr);  // or it goes before us
            static const AsksAtTheVeryEnd object;
            ask();
            exit(0);
        },
        testing::ExitedWithCode(0), "");
}

TEST(Folders, liveInTheRecordedFolder) {
    const host::TestHost machine;
    EXPECT_EQ(GetAppDataDir().path(), GetExeDir().path());
    EXPECT_TRUE(GetExePath().getFileName().ends_with("environment-test"));

    setupAppDataDir(machine.path() + "x\\..\\app");
    EXPECT_EQ(GetAppDataDir().path(), machine.path() + "app/");
    EXPECT_EQ(GetCacheDir().path(), machine.path() + "app/.cache/");
    EXPECT_TRUE(GetTempDir().isDirectory() && GetCacheDir().isDirectory());

    EXPECT_THROW(setupAppDataDir("/proc/app"), std::runtime_error);
    EXPECT_EQ(GetAppDataDir().path(), machine.path() + "app/") << "the old one still counts";
}

TEST(Folders, dataGoesWhereItCanBeWritten) {
    const host::TestHost machine;
    EXPECT_EQ(GetWritableProbeDir(true).path(), machine.path() + "common/");
    EXPECT_TRUE(std::filesystem::is_empty(machine.path() + "common/")) << "the probe is gone";

    std::filesystem::remove(machine.path() + "common");
    CPath::touch(machine.path() + "common");
    EXPECT_EQ(GetWritableProbeDir(true).path(), GetWritableProbeDir(false).path());
}
