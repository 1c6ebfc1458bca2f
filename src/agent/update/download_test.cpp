#include "agent/update/download.h"

#include <gmock/gmock.h>

#include <future>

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
        for (auto shift = 61s; end.wait_for(100ms) != std::future_status::ready; shift += 61s)
            host::shiftClocks(shift, shift);
    });
    CTCPSocket socket;
    ASSERT_TRUE(socket.connect("127.0.0.1", server.port()));
    EXPECT_THROW(downloadInstaller(socket, 0), std::runtime_error);
    isOver.set_value();
    host::shiftClocks(0s, 0s);
    EXPECT_THAT(CPath::listEntries(CEnvironment::GetCacheDir()), testing::IsEmpty());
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
