#include "host/pipe.h"

#include <gtest/gtest.h>

#include <optional>
#include <thread>

#include "host/test_process.h"
#include "host/testing.h"
#include "host/user.h"

using namespace std::chrono_literals;
using host::Error;
using host::Pipe;
using host::PipeListener;
using host::PipeMode;

namespace {

constexpr uid_t nobody = 65534;

std::string readAll(Pipe& pipe, size_t size) {
    std::string text;
    char buffer[100'000];
    while (text.size() < size) {
        const auto count = pipe.read(buffer, {});
        if (!count)
            break;
        text.append(buffer, *count);
    }
    return text;
}

class PipeTest : public testing::Test {
protected:
    void connect() {
        auto listener = PipeListener::open("agent", {});
        auto client = Pipe::connect("agent");
        auto server = listener->accept({});
        ASSERT_TRUE(client && server);
        m_client.emplace(*std::move(client));
        m_server.emplace(*std::move(server));
    }

    host::TestHost m_machine;
    std::optional<Pipe> m_client, m_server;
    char m_buffer[10];
};

TEST_F(PipeTest, connectingTellsWhyItFails) {
    EXPECT_EQ(Pipe::connect("agent").code(), Error::NotFound);
    EXPECT_EQ(PipeListener::open("../agent", {}).code(), Error::BadName);
    {
        const auto listener = PipeListener::open("agent", {});
        ASSERT_TRUE(listener);
        std::vector<Pipe> clients;
        auto client = Pipe::connect("agent");
        for (; client; client = Pipe::connect("agent"))
            clients.push_back(*std::move(client));
        EXPECT_EQ(client.code(), Error::Busy);
    }
    EXPECT_EQ(Pipe::connect("agent").code(), Error::NotFound);
}

TEST_F(PipeTest, aNameBelongsToOneProcessUntilItDies) {
    host::TestProcess owner([](const auto& ready) {
        const auto listener = PipeListener::open("agent", {});
        ready();
        pause();
    });
    EXPECT_TRUE(Pipe::connect("agent"));
    EXPECT_EQ(PipeListener::open("agent", {}).code(), Error::NotAllowed);
    EXPECT_TRUE(PipeListener::open("other", {}));
    owner.kill();
    EXPECT_EQ(Pipe::connect("agent").code(), Error::NotFound);
    EXPECT_TRUE(PipeListener::open("agent", {}));
}

TEST_F(PipeTest, otherUsersGetInOnlyByTheRuleAndNeverTakeAName) {
    if (geteuid() != 0)
        GTEST_SKIP() << "only root can act as somebody else";
    auto open = PipeListener::open("open", host::AccessRule::localUsers());
    const auto closed = PipeListener::open("closed", host::AccessRule::ownerOnly());
    ASSERT_TRUE(open && closed);
    host::TestProcess other(
        [](const auto& ready) {
            const auto pipe = Pipe::connect("open");
            if (pipe && Pipe::connect("closed").code() == 5 &&
                PipeListener::open("free", {}).code() == 5)
                ready();
            pause();
        },
        nobody);
    const auto pipe = open->accept({});
    ASSERT_TRUE(pipe);
    const auto peer = pipe->peer();
    ASSERT_TRUE(peer);
    EXPECT_EQ(peer->process, other.id());
    EXPECT_EQ(peer->userId, host::userId(nobody));
}

TEST_F(PipeTest, deliversWhatWasWrittenBeforeItTellsTheEnd) {
    connect();
    EXPECT_EQ(m_server->read(m_buffer, {0ms}).code(), Error::TimedOut);
    EXPECT_EQ(m_client->write("last words", {}), 0u);
    m_client.reset();
    EXPECT_EQ(readAll(*m_server, 100), "last words");
    EXPECT_EQ(m_server->read(m_buffer, {}).code(), Error::Disconnected);
    EXPECT_EQ(m_server->write("answer", {}), Error::Disconnected);
}

TEST_F(PipeTest, aWriteThatHasBegunArrivesHoweverSlowThePeerIs) {
    connect();
    const std::string first(3'000'000, '1');
    EXPECT_EQ(m_client->write(first, {0ms}), 0u);
    EXPECT_EQ(m_client->write("2", {0ms}), Error::TimedOut);
    std::thread writer([&] { EXPECT_EQ(m_client->write("3", {}), 0u); });
    EXPECT_TRUE(readAll(*m_server, first.size() + 1) == first + "3");
    writer.join();

    EXPECT_EQ(m_client->write(first, {0ms}), 0u);
    const size_t lost = m_client->close();
    EXPECT_GT(lost, 0u);
    EXPECT_EQ(readAll(*m_server, first.size()).size(), first.size() - lost);
}

TEST_F(PipeTest, keepsMessagesWholeWhereTheListenerWantsIt) {
    const auto connectTo = [&](PipeMode mode) {
        auto listener = PipeListener::open("agent", {}, mode);
        m_client = *Pipe::connect("agent");
        m_server = *listener->accept({});
        for (const char* message : {"one", "two"})
            EXPECT_EQ(m_client->write(message, {}), 0u);
    };
    connectTo(PipeMode::Bytes);
    EXPECT_EQ(*m_server->read(m_buffer, {}), 6u);
    connectTo(PipeMode::Messages);
    EXPECT_EQ(m_server->read({m_buffer, 2}, {}).code(), Error::MoreData);
    EXPECT_EQ(readAll(*m_server, 1), "one");
    EXPECT_EQ(readAll(*m_server, 1), "two");

    EXPECT_NE(m_client->write(std::string(1'000'000, 'x'), {}), 0u);
    std::thread writer([&] {
        for (int i = 0; i < 20; ++i)
            EXPECT_EQ(m_client->write(std::string(90'000, 'x'), {}), 0u);
        m_client.reset();
    });
    EXPECT_EQ(readAll(*m_server, 2'000'000).size(), 20 * 90'000u);
    writer.join();
}

TEST_F(PipeTest, waitsEndWhenSomebodyWantsIt) {
    connect();
    host::AbortFlag abort = false;
    std::thread aborter([&] { abort = true; });
    EXPECT_EQ(m_server->read(m_buffer, {.abort = &abort}).code(), Error::Cancelled);
    aborter.join();

    std::thread closer([&] { m_server->close(); });
    EXPECT_EQ(m_server->read(m_buffer, {}).code(), Error::Disconnected);
    closer.join();
}

}  // namespace
