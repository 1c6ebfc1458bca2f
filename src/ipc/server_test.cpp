/*
 * Tests the server and ipc::connect() together over real endpoints on a test host. Where the other
 * side has to be killed or to run as another user, serve() holds the endpoint in a process of its
 * own. Failures are brought about for real, by a file in the way, a full queue or a killed
 * process, or are forced through the host's settings.
 */
#include "ipc/server.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <filesystem>
#include <functional>
#include <future>
#include <memory>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

#include "host/clock.h"
#include "host/files.h"
#include "host/test_process.h"
#include "host/testing.h"
#include "host/user.h"
#include "ipc/client.h"
#include "runtime/event_queue.h"

using namespace std::chrono_literals;

namespace {

// Has the endpoint in another process.
void serve(const std::function<void()>& ready) {
    const auto listener = host::PipeListener::open("agent", host::AccessRule::localUsers());
    // If the endpoint can't be opened, ready() is never called.
    if (listener)
        ready();
    // Keeps the process, and with it the listener, alive until it is killed.
    pause();
}

TEST(Server, handsOverWhoeverConnects) {
    host::TestHost machine;
    ipc::Server server;
    EXPECT_THROW(ipc::connect("agent"), ipc::ClientOpenException);

    // Used by the handler alone, and so on the server's thread; the third stream gets to this
    // thread through the promise.
    int clients = 0;
    std::promise<std::unique_ptr<ipc::MessageStream>> third;
    server.listen(R"(harl\ipc:1)", FilePerms::ownerOnly(),
                  [&](std::unique_ptr<ipc::MessageStream> stream) {
                      // The first two connections are lost to exceptions of different types. Their
                      // clients read the end of the stream, and the third is still served.
                      if (++clients == 1)
                          throw std::runtime_error("not this one");
                      if (clients == 2)
                          throw ev::ExitException(0, "nor this one");
                      third.set_value(std::move(stream));
                  });
    EXPECT_THROW(server.listen("other", {}, {}), std::runtime_error);

    // Different spellings of the name the server listens on; they have to lead to the same
    // endpoint.
    for (const char* name : {"harl-ipc-1", R"(harl\ipc-1)"})
        EXPECT_THROW(ipc::connect(name)->readMessage({}), ipc::StreamEnd);
    const auto client = ipc::connect("harl:ipc-1");
    const auto stream = third.get_future().get();

    server.close();
    // The stream belongs to the test by now, so closing the server doesn't end it.
    EXPECT_TRUE(stream->writeMessage("still there", {}));
    EXPECT_EQ(client->readMessage({}), "still there");
    server.listen("other", {}, [](std::unique_ptr<ipc::MessageStream>) {});
}

TEST(Server, waitsAWhileForANameInUse) {
    host::TestHost machine;
    host::TestProcess owner(serve);
    ipc::Server server;
    auto listening =
        std::async([&] { server.listen("agent", {}, [](std::unique_ptr<ipc::MessageStream>) {}); });
    // listen() tries for five seconds by the clock. Moving the clocks on by a second in each round
    // makes that pass quickly.
    while (listening.wait_for(10ms) != std::future_status::ready)
        host::shiftClocks(0s, 1s);
    EXPECT_THROW(listening.get(), std::runtime_error);

    // The owner goes away while the second listen() may already be trying, which must then get the
    // name within its five seconds.
    std::thread end([&] { owner.kill(); });
    server.listen("agent", {}, [](std::unique_ptr<ipc::MessageStream>) {});
    EXPECT_NO_THROW(ipc::connect("agent"));
    end.join();
}

TEST(Server, listensAsSoonAsTheDiskLetsIt) {
    host::TestHost machine;
    const std::string inTheWay = machine.path() + "run";
    // A file stands where the endpoint's folder belongs. That is an error other than a name in
    // use, so listen() returns without throwing and its thread keeps trying.
    ASSERT_EQ(host::replaceFile(inTheWay, ""), 0u);
    ipc::Server server;
    server.listen("agent", {}, [](std::unique_ptr<ipc::MessageStream>) {});
    EXPECT_THROW(ipc::connect("agent"), ipc::ClientOpenException);
    std::filesystem::remove(inTheWay);
    // The server tries again every half second, so the first connections after the removal may
    // still fail.
    while (!host::failureOf([] { ipc::connect("agent"); }).empty())
        std::this_thread::sleep_for(10ms);
}

TEST(Client, givesUpOnABusyServer) {
    host::TestHost machine;
    const auto listener = host::PipeListener::open("agent", {});
    std::vector<std::unique_ptr<ipc::MessageStream>> waiting;
    // Nobody accepts, and the connections made are kept, so they fill the listener's queue until
    // connect() gives up and ends the loop.
    EXPECT_THROW(while (true) waiting.push_back(ipc::connect("agent", 0ms)),
                 ipc::ClientBusyException);
}

TEST(Client, noticesAtOnceThatTheServerIsKilled) {
    host::TestHost machine;
    host::TestProcess server(serve);
    const auto stream = ipc::connect("agent");
    // Killed while the main thread may be waiting in readMessage() without a time limit; only the
    // end of the connection can wake it.
    std::thread killer([&] { server.kill(); });
    EXPECT_THROW(stream->readMessage({}), ipc::StreamEnd);
    EXPECT_THROW(stream->writeMessage("more", {}), ipc::StreamError);
    killer.join();
}

// Somebody has taken the endpoint's name while the service was down.
TEST(Client, seesWhoServesIt) {
    constexpr uid_t nobody = 65534;
    if (geteuid() != 0)
        GTEST_SKIP() << "only root can act as somebody else";
    host::TestHost machine;
    const std::string folder = machine.path() + "run";
    mkdir(folder.c_str(), 0777);
    // The umask may have taken rights away from the mode given to mkdir(), and the other user has
    // to create the endpoint in this folder.
    chmod(folder.c_str(), 0777);
    host::TestProcess impostor(serve, nobody);

    const auto stream = ipc::connect("agent");
    const ipc::PeerIdentity identity = stream->peerIdentity();
    EXPECT_EQ(identity.pid, impostor.id());
    EXPECT_EQ(identity.uid, host::userId(nobody));
    // With an error code read_symlink() returns an empty path instead of throwing, which matches
    // the empty bin of an identity whose program can't be read.
    std::error_code isHidden;  // from some containers' root, too
    const std::string program = "/proc/" + std::to_string(impostor.id()) + "/exe";
    EXPECT_EQ(identity.bin.path(), std::filesystem::read_symlink(program, isHidden));

    // Forces both lookups to fail for new connections. The pid is still known, the uid becomes the
    // placeholder and the program stays empty.
    machine.set({{"fail", {{"pipe.user", 5}, {"pipe.program", 5}}}});
    const ipc::PeerIdentity unknown = ipc::connect("agent")->peerIdentity();
    EXPECT_EQ(unknown.pid, impostor.id());
    EXPECT_EQ(unknown.uid, "unknown-00000000-0000-0000-0000-000000000000");
    EXPECT_EQ(unknown.bin.path(), "");
    // The first stream found out its identity before the failures were set and keeps it.
    EXPECT_EQ(stream->peerIdentity().uid, identity.uid);

    // Without the peer's process there is nothing to fall back on, so this one throws.
    machine.set({{"fail", {{"pipe.peer", 5}}}});
    EXPECT_THROW(ipc::connect("agent")->peerIdentity(), ipc::PeerIdentityError);
}

}  // namespace
