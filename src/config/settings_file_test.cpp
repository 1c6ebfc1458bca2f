/*
 * Tests changes to a settings file and its conversion to UTF-8 on real files in the folder of a
 * TestHost. The first test sets two threads against each other, with promises to fix the order in
 * which they reach the lock. The second writes raw bytes, converts the file in place and compares
 * both the result and the bytes left on disk.
 */
#include "config/settings_file.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <future>

#include "host/clock.h"
#include "host/testing.h"

using namespace std::chrono_literals;
using namespace std::string_literals;

// The first change stays inside its callback until `done` is set and so keeps the file locked. The
// second has to give up with InUse, and its "lost" must not reach the file.
TEST(SettingsFile, waitsForALockOnlySoLong) {
    const host::TestHost host;
    SettingsFile file(host.path() + "settings.ini");
    std::promise<void> held, done;
    const auto holder = std::async(std::launch::async, [&] {
        file.change([&](const std::string&) {
            held.set_value();
            done.get_future().wait();
            return "kept";
        });
    });
    held.get_future().wait();
    auto change = std::async(std::launch::async,
                             [&] { return file.change([](const auto&) { return "lost"; }); });
    // Shifting the clock by a second for every 10 ms of real waiting lets the time limit pass
    // quickly.
    while (change.wait_for(10ms) != std::future_status::ready)
        host::shiftClocks(0s, 1s);
    EXPECT_EQ(change.get(), host::Error::InUse);
    // Must come before the wait for `holder`, whose callback blocks until then.
    done.set_value();
    holder.wait();
    EXPECT_EQ(*file.read(), "kept");
}

TEST(ConvertSettingsFileToUtf8, readsWhatOlderInstallersWrote) {
    const host::TestHost host;
    const std::string path = host.path() + "settings.ini";
    const std::string converted = "\xEF\xBB\xBF[a]\nk=\xC3\xA4\xE2\x82\xAC";
    const struct {
        const char* name;
        std::string before, after;
    } cases[] = {
        {"little-endian", "\xFF\xFE[\0a\0]\0\n\0k\0=\0\xE4\0\xAC\x20"s, converted},
        {"big-endian", "\xFE\xFF\0[\0a\0]\0\n\0k\0=\0\xE4\x20\xAC"s, converted},
        {"Western European", "[a]\nk=\xE4\x80", converted},
        {"UTF-8", "[a]\nk=\xC3\xA4\xE2\x82\xAC", converted},
        {"done", converted, converted},
        {"half a pair", "\xFF\xFE[\0\x3D\xD8"s, "\xFF\xFE[\0\x3D\xD8"s},
        {"empty", "", ""},
    };
    for (const auto& [name, before, after] : cases) {
        std::ofstream(path, std::ios::binary) << before;
        EXPECT_EQ(convertSettingsFileToUtf8(path), name != "half a pair"s) << name;
        EXPECT_EQ(host::contentOf(path), after) << name;
    }

    // One byte more than 100 MiB, 104857601, is refused. The file still exists from the last case,
    // as resize_file needs.
    std::filesystem::resize_file(path, (100 << 20) + 1);
    EXPECT_FALSE(convertSettingsFileToUtf8(path));
    std::filesystem::remove(path);
    // A missing file counts as converted and isn't created.
    EXPECT_TRUE(convertSettingsFileToUtf8(path));
    EXPECT_FALSE(std::filesystem::exists(path));
}
