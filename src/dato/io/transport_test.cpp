/*
 * Runs both transports against each other over an endpoint of a test machine. In the fixture's
 * tests client and server live in this process, so a peer's pid is getpid(); the last two tests
 * need root and start processes of other users. Most tests call serve() first, which connects the
 * answering slot and then listens, and afterwards use a TransportClientIPC or, to misbehave in
 * ways that it wouldn't, a bare ipc stream. UnfairClient adds a way to hold up the context, so
 * that messages pile up unhandled.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <atomic>
#include <filesystem>
#include <fstream>
#include <future>
#include <list>
#include <thread>

#include "dato/io/log_stream.h"
#include "dato/io/transport_client_ipc.h"
#include "dato/io/transport_server_ipc.h"
#include "host/test_process.h"
#include "host/testing.h"
#include "ipc/client.h"
#include "log/config.h"
#include "runtime/testing.h"

using namespace std::chrono_literals;

namespace dato::io {
namespace {

// Members are destroyed from the last to the first: the server goes before the context that it
// uses, and the context before the machine.
class TransportTest : public testing::Test {
protected:
    TransportTest() {
        mo::registerClasses<Message>();
        contrib::TavloLogStream::install();
    }

    // Answers everything with what `answer` makes of it.
    void serve(std::function<std::unique_ptr<Message>(const Message&)> answer) {
        m_server.eventMessageReceived.connect(
            &m_slots, [answer = std::move(answer)](TransportServerIPC::Received& received) {
                received.answer = answer(received.message);
            });
        m_server.listen("agent", FilePerms::ownerOnly());
    }

    static std::unique_ptr<Message> answerTo(const Message& request) {
        auto answer = std::make_unique<Message>();
        // The client recognizes its answer by this number; without it sendMessage() would go on
        // waiting.
        answer->responseForMsgSeq.set(*request.msgSeq);
        // Sent back so that a test can see what the server made of the actor. It also makes the
        // answer to a long message just as long.
        answer->actor.set(*request.actor);
        return answer;
    }

    host::TestHost m_machine;
    TestContext m_context;
    TransportServerIPC m_server{m_context};
    signals::has_slots m_slots;
};

TEST_F(TransportTest, theServerSaysWhoTheSenderIs) {
    serve(answerTo);
    int previous = 0;
    for (int i = 0; i < 2; ++i) {
        TransportClientIPC client(m_context);
        client.connect("agent");
        Message message;
        // The server has to replace this number, while the username below comes back unchanged.
        message.actor.value().clientId.set(-7);
        message.actor.value().username.set("Ada");
        const auto answer = client.sendMessage(message, {});
        ASSERT_TRUE(answer);
        EXPECT_EQ(*answer->actor->username, "Ada");
        // The second client's number must be higher than the first's, and the first's higher than
        // 0.
        EXPECT_GT(*answer->actor->clientId, previous);
        previous = *answer->actor->clientId;
        EXPECT_EQ(m_server.peerIdentity(std::to_string(previous)).pid, getpid());
        // A second connect() on a live connection is refused and must leave that connection
        // usable, as the next request shows.
        EXPECT_THROW(client.connect("agent"), std::runtime_error);
        EXPECT_TRUE(client.sendMessage(message, {}));
    }
    // Numbers begin at 1, so no client has this address.
    EXPECT_EQ(m_server.peerIdentity("0").pid, 0);
    EXPECT_THROW(m_server.sendMessage("0", Message()), std::runtime_error);
}

TEST_F(TransportTest, garbageDoesNoHarm) {
    serve(answerTo);
    // A bare stream, since TransportClientIPC sends nothing but what toText() has made.
    const auto stream = ipc::connect("agent");
    const std::string good = toText(Message());
    for (const std::string& garbage :
         {std::string(), std::string(1, '\0'), std::string("|L"), std::string("|Lx::Y|4711|a=b|\t"),
          std::string("|B\xff\xff"), good.substr(0, good.size() / 2), std::string(100'000, '|')})
        EXPECT_TRUE(stream->writeMessage(garbage, {}));
    // The server drops what it can't decode without closing the connection, so a proper message on
    // the same stream is still answered.
    EXPECT_TRUE(stream->writeMessage(good, {}));
    EXPECT_TRUE(fromText(stream->readMessage({}).value()));
}

TEST_F(TransportTest, aMessageThatIsTooLongCostsOnlyItself) {
    serve(answerTo);
    TransportClientIPC client(m_context);
    client.connect("agent");
    Message message;
    message.actor.value().context.set(std::string(1 << 20, 'x'));
    EXPECT_THROW(client.sendMessage(message, {}), std::runtime_error);
    // Succeeds only if the failure before it has left the stream open: send() closes it on a
    // StreamError, and then this would throw for want of a connection.
    EXPECT_TRUE(client.sendMessage(Message(), {}));
}

TEST_F(TransportTest, aFailingSlotCostsOnlyThatClient) {
    serve([](const Message& message) {
        if (*message.actor->username == "bad")
            throw std::runtime_error("can't be handled");
        return answerTo(message);
    });
    TransportClientIPC good(m_context), bad(m_context);
    good.connect("agent");
    bad.connect("agent");
    Message message;
    message.actor.value().username.set("bad");
    // The slot's exception reaches handle(), which closes this client's stream; the waiting
    // request sees that as a broken stream.
    EXPECT_THROW(bad.sendMessage(message, {}), ipc::StreamError);
    EXPECT_TRUE(good.sendMessage(Message(), {}));
    // The same object can connect again, because a stream that has ended doesn't count as
    // connected.
    bad.connect("agent");
    EXPECT_TRUE(bad.sendMessage(Message(), {}));
}

TEST_F(TransportTest, clientsCanBeTurnedAway) {
    std::atomic<int> clients = 0;
    m_server.eventVerifyStream.connect(&m_slots, [&](ipc::MessageStream* stream) {
        EXPECT_EQ(stream->peerIdentity().pid, getpid());
        // The first connection meets a std::exception, the second an ExitException, and from the
        // third on the slot lets everybody in. Neither exception may stop the server.
        if (++clients == 1)
            throw std::runtime_error("not this one");
        if (clients == 2)
            throw ev::ExitException(0, "nor this one");
    });
    serve(answerTo);
    TransportClientIPC client(m_context);
    for (int i = 0; i < 2; ++i) {
        client.connect("agent");
        // connect() succeeds even for a client that is turned away, as the server verifies the
        // stream on its own side. The refusal shows with the first request.
        EXPECT_THROW(client.sendMessage(Message(), {}), ipc::StreamError);
    }
    client.connect("agent");
    EXPECT_TRUE(client.sendMessage(Message(), {}));
}

TEST_F(TransportTest, aClientMayCheckTheServer) {
    serve(answerTo);
    TransportClientIPC client(m_context);
    EXPECT_THROW(client.connect("agent", 1s,
                                [](ipc::MessageStream& server) {
                                    EXPECT_EQ(server.peerIdentity().pid, getpid());
                                    throw std::runtime_error("not this one");
                                }),
                 std::runtime_error);
    // The stream that failed the check was never put in place, so there is no connection to send
    // on.
    EXPECT_THROW(client.sendMessage(Message(), {}), std::runtime_error);
    client.connect("agent", 1s, [](auto&) {});
    EXPECT_TRUE(client.sendMessage(Message(), {}));
}

TEST_F(TransportTest, takesConnectionsThatAreThereAlready) {
    serve(answerTo);
    ipc::Server other;
    // The other server merely accepts; its streams are handed to m_server, which numbers and
    // serves them like those from its own endpoint.
    other.listen("other", {}, [this](auto stream) { m_server.addStream(std::move(stream)); });
    TransportClientIPC client(m_context);
    for (int i = 0; i < 2; ++i) {  // the second in place of the first
        // The second round replaces a connection that is still alive, which connect() would refuse
        // to do.
        client.setStream(ipc::connect("other"));
        EXPECT_TRUE(client.sendMessage(Message(), {}));
    }
}

// What any local user may do to the service.
class UnfairClient : public TransportTest {
protected:
    // The context serves nobody until it may go on.
    void keepBusy() {
        // Blocks the context's thread until m_mayGoOn is set. A promise gives out its future once,
        // so a test can call this once.
        m_context.enqueue([this] { m_mayGoOn.get_future().get(); });
    }

    std::promise<void> m_mayGoOn;
    // A little over 100'000 bytes as text, so ten of them fit into the server's limit for unsent
    // bytes and eleven don't.
    const std::string m_longMessage = [] {
        Message message;
        message.actor.value().context.set(std::string(100'000, 'x'));
        return toText(message);
    }();
};

TEST_F(UnfairClient, hasOnlySoManyConnections) {
    serve(answerTo);
    // With the context blocked, the deferred removeEnded() can't run. The place that becomes free
    // below has to be noticed by addStream() itself.
    keepBusy();
    std::vector<std::unique_ptr<ipc::MessageStream>> streams;
    for (int i = 0; i < TransportServerIPC::maxClientsPerUser; ++i)
        streams.push_back(ipc::connect("agent"));
    // The 33rd connection: the server drops the stream, and reading from it finds the end.
    EXPECT_THROW(ipc::connect("agent")->readMessage({}), ipc::StreamEnd);

    streams.pop_back();
    const auto isAccepted = [] {
        try {
            // An accepted client is sent nothing, so reading just runs out of time after 50 ms and
            // returns; a refused one gets StreamEnd.
            ipc::connect("agent")->readMessage({50ms});
            return true;
        } catch (const ipc::StreamEnd&) {
            return false;
        }
    };
    while (!isAccepted())  // as soon as the server has seen that the other is gone
        std::this_thread::yield();
    // The context must get free again before the fixture can be taken down.
    m_mayGoOn.set_value();
}

TEST_F(UnfairClient, hasToWaitWhenItIsFasterThanTheService) {
    serve(answerTo);
    keepBusy();
    std::vector<std::pair<std::unique_ptr<ipc::MessageStream>, int>> connections;
    int sent = 0;
    for (int i = 0; i < 4; ++i) {
        auto& [client, sentHere] = connections.emplace_back(ipc::connect("agent"), 0);
        // Writes until one finds no space within 200 ms. Each message counts its text and 8192
        // bytes more against room that all four connections share, so together they must get stuck
        // before the 30th message.
        for (; client->writeMessage(m_longMessage, {200ms}); ++sentHere)
            ASSERT_LT(++sent, 30);
    }
    m_mayGoOn.set_value();
    // Waiting is all that happens to the sender: every message that was taken is answered on the
    // connection it came by.
    for (const auto& [client, sentHere] : connections)
        for (int i = 0; i < sentHere; ++i)
            EXPECT_TRUE(client->readMessage({}));
}

TEST_F(UnfairClient, delaysNobodyWhenItDoesNotListen) {
    serve(answerTo);
    const auto deaf = ipc::connect("agent");
    // Eight unread answers make some 800'000 bytes, not yet enough for the server to give up on
    // this client. They wait in its queue and with its writer.
    for (int i = 0; i < 8; ++i)
        deaf->writeMessage(m_longMessage, {});
    TransportClientIPC other(m_context);
    other.connect("agent");
    // Less than the 15 seconds that a writer waits for the deaf client: if the context's thread
    // did that waiting itself, this answer would come too late.
    EXPECT_TRUE(other.sendMessage(Message(), {10s}));
    // Now the answers pile up beyond the limit, the server closes the stream, and writing to it
    // fails.
    EXPECT_THROW(while (true) deaf->writeMessage(m_longMessage, {}), ipc::StreamError);
}

// How often the threads of all connections have gone to sleep.
int sleepsOfReaders() {
    int sleeps = 0;
    for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
        std::ifstream status(thread.path() / "status");
        std::string line;
        std::getline(status, line);
        // The first line of a status file holds the thread's name. For a thread that has ended
        // meanwhile the line stays empty, and it is skipped too.
        if (line != "Name:\tipc-mdstr:")
            continue;
        while (std::getline(status, line)) {
            // Taken from the tab on, as std::stoi() skips white space. The line for nonvoluntary
            // switches begins differently and isn't counted.
            if (line.starts_with("voluntary_ctxt_switches:"))
                sleeps += std::stoi(line.substr(line.find('\t')));
        }
    }
    return sleeps;
}

TEST_F(TransportTest, idleConnectionsSleep) {
    serve(answerTo);
    TransportClientIPC client(m_context);
    client.connect("agent");
    EXPECT_TRUE(client.sendMessage(Message(), {}));
    std::this_thread::sleep_for(100ms);
    const int before = sleepsOfReaders();
    // Without this the test would also pass if no thread had the expected name, comparing 0 with
    // 0.
    EXPECT_GT(before, 0);
    std::this_thread::sleep_for(600ms);
    // A reader that woke every 100 ms to look around would have added about six sleeps by now.
    EXPECT_EQ(sleepsOfReaders(), before);
}

// A request's answer is as secret as the request.
TEST_F(TransportTest, secretsStayOutOfTheLog) {
    const auto isSecret = [](const Message& message) { return *message.actor->userId == 1; };
    // A server of its own, because the fixture's has the default test, which finds nothing secret.
    // That one doesn't listen here, so the endpoint is free.
    TransportServerIPC server(m_context, isSecret);
    server.eventMessageReceived.connect(&m_slots, [&](TransportServerIPC::Received& received) {
        received.answer = answerTo(received.message);
        // The server goes by this flag when it logs the answer; the client goes by that of its
        // request.
        received.answer->isSecret = isSecret(received.message);
    });
    server.listen("agent", FilePerms::ownerOnly());
    TransportClientIPC client(m_context);
    client.connect("agent");
    const tavlo::Capture log(tavlo::Category::DATO);
    for (const int userId : {1, 2}) {
        Message message;
        message.isSecret = userId == 1;
        message.actor.value().userId.set(userId);
        message.actor.value().context.set("password of " + std::to_string(userId));
        client.sendMessage(message, {});
    }
    EXPECT_FALSE(log.contains("password of 1"));
    for (const std::string side : {"Client", "Server"}) {
        for (const std::string action : {"sending", "received"}) {
            const std::string line = "Transport" + side + "IPC -- " + action + " [";
            // Both sides must log both directions twice: withheld for user 1, and with the text
            // for user 2. So the test would notice too if everything were withheld.
            EXPECT_TRUE(log.contains(line + "withheld")) << line;
            EXPECT_TRUE(log.contains(line + "|L")) << line;
        }
    }
}

// Users without end, as those who have subordinate ids can make.
TEST(TransportServerIPC, leavesTheServiceWhatItNeeds) {
    if (geteuid() != 0)
        GTEST_SKIP() << "only root can act as somebody else";
    constexpr int connections = 20;
    host::TestHost machine;
    // Alice's subordinate ids run from 100000 to 165535, so both ids in the first count below are
    // hers.
    machine.system("/etc/subuid", "bob:1:2\nalice:100000:65536\n");
    const auto connect = [](const auto& ready) {
        // Reported before connecting, as the server starts to listen only after the whole crowd is
        // there. Until then the loop tries again every millisecond.
        ready();
        std::vector<host::Pipe> pipes;
        while (pipes.size() < connections) {
            if (auto pipe = host::Pipe::connect("agent"))
                pipes.push_back(*std::move(pipe));
            else
                usleep(1000);
        }
        // Keeps the process and with it its connections open while the server counts them.
        pause();
    };
    contrib::TavloLogStream::install();
    const auto countRefused = [&](std::initializer_list<uid_t> users) {
        std::list<host::TestProcess> crowd;
        for (const uid_t user : users)
            crowd.emplace_back(connect, user);
        TestContext context;
        TransportServerIPC server(context);
        std::atomic<size_t> seen = 0;
        signals::has_slots slots;
        // Emitted before the limits are applied, so connections that are refused afterwards are
        // counted as well.
        server.eventVerifyStream.connect(&slots, [&](auto) { ++seen; });
        server.eventMessageReceived.connect(
            &slots, [](auto& received) { received.answer = std::make_unique<Message>(); });
        const tavlo::Capture log(tavlo::Category::DATO, tavlo::Level::ERROR);
        server.listen("agent", FilePerms("D:(A;;GA;;;BU)"));
        while (seen < users.size() * connections)
            usleep(1000);
        // The process's own user must still be served when the others have used up the total.
        const auto own = ipc::connect("agent");
        own->writeMessage(toText(Message()), {});
        EXPECT_TRUE(own->readMessage({}));
        // Each refusal logs one error, so the number of texts is the number of refused
        // connections.
        return log.texts().size();
    };
    // Two processes open 40 connections, of which one user may have 32.
    EXPECT_EQ(countRefused({100'000, 100'001}), 8) << "both are alice";

    rlimit before;
    getrlimit(RLIMIT_NOFILE, &before);
    const rlimit few{100, 100};
    setrlimit(RLIMIT_NOFILE, &few);
    // Of 100 descriptors clients may take half. Three users with 20 connections each stay below
    // their own limit, but 10 of the 60 exceed the total of 50.
    EXPECT_EQ(countRefused({1000, 1001, 1002}), 10);
    setrlimit(RLIMIT_NOFILE, &before);
}

// Somebody has taken the endpoint's name while the service was down.
TEST(TransportClientIPC, trustsNoOtherUser) {
    if (geteuid() != 0)
        GTEST_SKIP() << "only root can act as somebody else";
    const host::TestHost machine;
    const std::string folder = machine.path() + "run";
    mkdir(folder.c_str(), 0777);
    // mkdir() applies the umask to its mode, so the folder is opened to everybody separately; the
    // other user has to create the endpoint in it.
    chmod(folder.c_str(), 0777);
    constexpr uid_t nobody = 65534;
    const host::TestProcess impostor(
        [](const auto& ready) {
            const auto listener = host::PipeListener::open("agent", host::AccessRule::localUsers());
            // Ready only once it holds the name, so that connect() below meets this listener and
            // not an empty place.
            if (listener)
                ready();
            pause();
        },
        nobody);

    TestContext context;
    TransportClientIPC client(context);
    // The listener's user is neither root nor the present one, and connect() refuses it before
    // anything is sent.
    EXPECT_THAT([&] { client.connect("agent"); },
                testing::ThrowsMessage<std::runtime_error>("server is not trusted [agent]"));
    // The refused stream wasn't kept, so there is nothing to post on.
    EXPECT_THROW(client.postMessage(Message()), std::runtime_error);
}

}  // namespace
}  // namespace dato::io
