#include "agent/update/download.h"

#include <gmock/gmock.h>

#include "host/testing.h"
#include "log/config.h"
#include "peers/server.h"
#include "platform/folders.h"

namespace {

TEST(Download, takesTheMarkFromScripts) {
    const host::TestHost machine;
    setupAppDataDir(machine.path() + "data");
    const tavlo::Capture log(tavlo::Category::AUTO_UPDATER);
    const peers::Server server([](CTCPSocket& client) { peers::send(client, "##!/bin/sh\n"); });
    for (const int64_t size : {0, 1, 12}) {
        CTCPSocket socket;
        ASSERT_TRUE(socket.connect("127.0.0.1", server.port()));
        EXPECT_EQ(host::contentOf(downloadInstaller(socket, size).path()), "#!/bin/sh\n");
    }
    EXPECT_TRUE(log.contains("Received 10 bytes [Total: 10] (0%)"));
    EXPECT_TRUE(log.contains("(90%)"));
}

TEST(Download, doesNotFillTheDisk) {
    const host::TestHost machine;
    setupAppDataDir(machine.path() + "data");
    const peers::Server server(peers::flood);
    CTCPSocket socket;
    ASSERT_TRUE(socket.connect("127.0.0.1", server.port()));
    EXPECT_THROW(downloadInstaller(socket, 0, 1'000'000), std::runtime_error);
    EXPECT_THAT(CPath::listEntries(CEnvironment::GetCacheDir()), testing::IsEmpty());
}

}  // namespace
