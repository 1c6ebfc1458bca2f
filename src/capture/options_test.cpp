/*
 * Checks how a store of options announces changes, how handles bound to one key keep up with it,
 * what several writing threads leave behind, and how the display options follow the chosen
 * display. Each test builds its own store, so their order doesn't matter.
 */
#include "capture/options.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "capture/desktop.h"
#include "host/desktop/testing.h"

namespace {

using nspw::Option;
using nspw::Options;
using testing::ElementsAre;

TEST(Options, TellWhatHasReallyChanged) {
    Options options;
    std::vector<std::string> changed;
    signals::has_slots slots;
    options.eventChanged.connect(&slots, [&](const std::vector<std::string>& keys) {
        changed.insert(changed.end(), keys.begin(), keys.end());
        // The handler's own write is announced, too, and calls it again with "echo". That second
        // call writes the value "echo" already has, which isn't a change, so the recursion ends
        // there.
        options.setString("echo", options.getString(keys.front()));  // no lock is held
    });
    options.setBool("flag", true);
    options.setBool("flag", true);
    options.setString("quiet", "text", false);
    EXPECT_THAT(changed, ElementsAre("flag", "echo"));
    EXPECT_EQ(options.getString("quiet"), "text");
    for (const char* text : {"true", "01", " 1", ""}) {
        options.setString("flag", text);
        EXPECT_FALSE(options.getBool("flag")) << text;
    }
}

TEST(Options, ReachThoseBoundToThem) {
    Options options;
    options.setString("name", "first");
    Option<std::string> name(options, "name");
    int changes = 0;
    signals::has_slots slots;
    name.eventChanged.connect(&slots, [&] { ++changes; });
    EXPECT_EQ(name.value(), "first");
    options.setString("other", "x");
    // Without an announcement the bound option doesn't notice: it still gives "first" while the
    // store has "quiet".
    options.setString("name", "quiet", false);
    EXPECT_EQ(name.value(), "first");
    name.set("second");
    EXPECT_EQ(name.value(), "second");
    // Only "second" counts, as "other" is a different key and "quiet" was silent.
    EXPECT_EQ(changes, 1);
}

// For the thread sanitizer, too.
TEST(Options, KeepTheLastOfSeveralWriters) {
    Options options;
    Option<std::string> bound(options, "key");
    {
        std::vector<std::jthread> writers;
        for (const char letter : {'a', 'b', 'c'}) {
            writers.emplace_back([&options, &bound, letter] {
                // Starting at 1 keeps every text non-empty, so an empty bound value would mean
                // that a finished write hadn't reached it.
                for (size_t i = 1; i < 500; ++i) {
                    options.setString("key", std::string(i, letter));
                    EXPECT_FALSE(bound.value().empty());
                }
            });
        }
    }
    // The threads were joined at the end of the block. Any letter may win, but both must agree.
    EXPECT_EQ(bound.value(), options.getString("key"));
}

TEST(DisplayOptions, FollowTheCurrentDisplay) {
    host::MemoryScreen screen;
    screen.displays = {{.name = "main", .area = {0, 0, 1920, 1080}, .primary = true},
                       {.name = "left", .area = {-1920, 0, 1920, 1080}}};
    const nspw::Desktop desktop;
    Options options;
    const nspw::OptionsDisplayReflector reflector(desktop, options);
    EXPECT_EQ(options.getString("Server.Display.Primary"), "main");
    EXPECT_EQ(options.getString("Server.Display.Current"), "main");
    EXPECT_EQ(options.getString("Server.Display.Offset"), "0;0;");
    options.setString("Server.Display.Current", "left");
    EXPECT_EQ(options.getString("Server.Display.Offset"), "-1920;0;");
}

}  // namespace
