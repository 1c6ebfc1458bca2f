#include "agent/update/download.h"

#include <gmock/gmock.h>

#include <atomic>
#include <filesystem>
#include <future>
#include <stdexcept>
#include <thread>

#include "host/clock.h"
#include "host/testing.h"
#include "log/config.h"
#include "peers/server.h"
#include "platform/folders.h"

using namespace std::chrono_literals;

namespace {

TEST(Download, takesTheMarkFromScripts) {
    const host::TestHost machine;
    setupAppDataDir(machine.path() + "data");
    const tavlo::Capture log(tavlo::Category::AUTO_UPDATER);
    const peers::Server server([](CTCPSocket& client) { peers::send(client, "##!/bin/sh\n"); });
    for (const int64_t size : {0, 1, 12}) {
        CTCPSocket socket;
        ASSERT_TRUE(socket.connect("127.0.0.1", server.port()));
        const auto tell = [&](int64_t /*bytes*/, int64_t expected) {
            EXPECT_EQ(expected, size - 1);
        };
        EXPECT_EQ(host::contentOf(downloadInstaller(socket, size, tell).path()), "#!/bin/sh\n");
    }
    EXPECT_TRUE(log.contains("Received 7 bytes [Total: 10] (0%)"));
    EXPECT_TRUE(log.contains("(90%)"));
}

TEST(Download, endsWhenNothingComesAnyMore) {
    const host::TestHost machine;
    setupAppDataDir(machine.path() + "data");
    std::promise<void> isOver;
    const peers::Server server([&](CTCPSocket& client) {
        peers::send(client, "##!/bin/sh\n");
        const auto end = isOver.get_future();
        while (end.wait_for(100ms) != std::future_status::ready)
            host::shiftClocks(61s, 61s);
    });
    CTCPSocket socket;
    ASSERT_TRUE(socket.connect("127.0.0.1", server.port()));
    EXPECT_THROW(downloadInstaller(socket, 0), std::runtime_error);
    isOver.set_value();
    EXPECT_THAT(CPath::listEntries(CEnvironment::GetCacheDir()), testing::IsEmpty());
}

// Almost five minutes pass before each piece, and an hour altogether.
TEST(Download, lastsForAsLongAsEnoughComes) {
    const host::TestHost machine;
    setupAppDataDir(machine.path() + "data");
    for (const int size : {100'000, 1}) {
        std::atomic<int64_t> received = 0;
        const peers::Server server([&](CTCPSocket& client) {
            peers::send(client, "##!/bin/sh\n");
            for (int64_t sent = 10; sent < 12 * size + 10 && received >= 0; sent += size) {
                while (received >= 0 && received < sent)
                    std::this_thread::sleep_for(1ms);
                host::shiftClocks(290s, 290s);
                peers::send(client, std::string(size_t(size), 'x'));
            }
        });
        CTCPSocket socket;
        ASSERT_TRUE(socket.connect("127.0.0.1", server.port()));
        bool isComplete = true;
        try {
            downloadInstaller(socket, 0, [&](int64_t bytes, int64_t) { received = bytes; });
        } catch (const std::runtime_error&) {
            isComplete = false;
        }
        received = -1;
        EXPECT_EQ(isComplete, size > 1);
    }
}

TEST(Download, showsTheInstallerToItsOwnerOnly) {
    const host::TestHost machine;
    setupAppDataDir(machine.path() + "data");
    const peers::Server server([](CTCPSocket& client) { peers::send(client, "key_info"); });
    CTCPSocket socket;
    ASSERT_TRUE(socket.connect("127.0.0.1", server.port()));
    using std::filesystem::perms;
    EXPECT_EQ(std::filesystem::status(downloadInstaller(socket, 0).path()).permissions(),
              perms::owner_read | perms::owner_write);
}

TEST(Download, doesNotFillTheDisk) {
    const host::TestHost machine;
    setupAppDataDir(machine.path() + "data");
    const peers::Server server(peers::flood);
    CTCPSocket socket;
    ASSERT_TRUE(socket.connect("127.0.0.1", server.port()));
    EXPECT_THROW(downloadInstaller(socket, 0, [](auto, auto) {}, 1'000'000), std::runtime_error);
    EXPECT_THAT(CPath::listEntries(CEnvironment::GetCacheDir()), testing::IsEmpty());
}

}  // namespace
