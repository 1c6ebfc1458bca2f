#include "host/removals.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "host/testing.h"

using namespace host;
namespace fs = std::filesystem;

TEST(Removals, waitForTheNextStartAndFollowNoLinks) {
    TestHost machine;
    const fs::path base = machine.path();
    fs::create_directories(base / "old/sub");
    fs::create_directories(base / "moved/victim");
    fs::create_directories(base / "precious/victim");
    fs::create_directory_symlink(base / "precious", base / "old/sub/link");
    ASSERT_EQ(removeLater((base / "old/").string()), 0u);
    ASSERT_EQ(removeLater((base / "moved/victim").string()), 0u);
    EXPECT_EQ(removeLater((base / "\xFF").string()), Error::BadName);
    EXPECT_TRUE(fs::exists(base / "old"));

    fs::remove_all(base / "moved");
    fs::create_directory_symlink(base / "precious", base / "moved");
    finishRemovals();
    EXPECT_TRUE(fs::exists(base / "old")) << "removed while the machine runs";
    machine.system("/proc/sys/kernel/random/boot_id", "the next");
    finishRemovals();
    EXPECT_FALSE(fs::exists(base / "old"));
    EXPECT_TRUE(fs::exists(base / "precious/victim"));

    fs::create_directory(base / "old");
    finishRemovals();
    EXPECT_TRUE(fs::exists(base / "old")) << "removed twice";
}
