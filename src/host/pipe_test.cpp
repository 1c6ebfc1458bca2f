#include "host/pipe.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <optional>
#include <thread>

#include "host/test_process.h"
#include "host/testing.h"
#include "host/user.h"

using namespace std::chrono_literals;
using host::Pipe;
using host::PipeListener;

namespace {

constexpr host::Wait noLimit{-1ms};
constexpr uid_t nobody = 65534;

std::string readAll(Pipe& pipe, size_t size) {
    std::string text;
    char buffer[100'000];
    while (text.size() < size) {
        const auto count = pipe.read(buffer, noLimit);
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
        auto server = listener->accept(noLimit);
        ASSERT_TRUE(client && server);
        m_client.emplace(*std::move(client));
        m_server.emplace(*std::move(server));
    }

    host::TestHost m_machine;
    std::optional<Pipe> m_client, m_server;
    char m_buffer[10];
};

TEST_F(PipeTest, connectingTellsWhyItFails) {
    EXPECT_EQ(Pipe::connect("agent").code(), 2u);
    EXPECT_EQ(PipeListener::open("../agent", {}).code(), 123u);
    {
        const auto listener = PipeListener::open("agent", {});
        ASSERT_TRUE(listener);
        std::vector<Pipe> clients;
        auto client = Pipe::connect("agent");
        for (; client; client = Pipe::connect("agent"))
            clients.push_back(*std::move(client));
        EXPECT_EQ(client.code(), 231u);
    }
    EXPECT_EQ(Pipe::connect("agent").code(), 2u);
}

TEST_F(PipeTest, aNameBelongsToOneProcessUntilItDies) {
    host::TestProcess owner([](const auto& ready) {
        const auto listener = PipeListener::open("agent", {});
        ready();
        pause();
    });
    EXPECT_TRUE(Pipe::connect("agent"));
    EXPECT_EQ(PipeListener::open("agent", {}).code(), 5u);
    EXPECT_TRUE(PipeListener::open("other", {}));
    owner.kill();
    EXPECT_EQ(Pipe::connect("agent").code(), 2u);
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
    const auto pipe = open->accept(noLimit);
    ASSERT_TRUE(pipe);
    const auto peer = pipe->peer();
    ASSERT_TRUE(peer);
    EXPECT_EQ(peer->process, other.id());
    EXPECT_EQ(peer->userId, host::userId(nobody));
}

TEST_F(PipeTest, deliversWhatWasWrittenBeforeItTellsTheEnd) {
    connect();
    EXPECT_EQ(m_server->read(m_buffer, {0ms}).code(), 1460u);
    EXPECT_EQ(m_client->write("last words", noLimit), 0u);
    m_client.reset();
    EXPECT_EQ(readAll(*m_server, 100), "last words");
    EXPECT_EQ(m_server->read(m_buffer, noLimit).code(), 109u);
    EXPECT_EQ(m_server->write("answer", noLimit), 109u);
}

TEST_F(PipeTest, aWriteThatHasBegunArrivesHoweverSlowThePeerIs) {
    connect();
    const std::string first(3'000'000, '1');
    EXPECT_EQ(m_client->write(first, {0ms}), 0u);
    EXPECT_EQ(m_client->write("2", {0ms}), 1460u);
    std::thread writer([&] { EXPECT_EQ(m_client->write("3", noLimit), 0u); });
    EXPECT_TRUE(readAll(*m_server, first.size() + 1) == first + "3");
    writer.join();

    EXPECT_EQ(m_client->write(first, {0ms}), 0u);
    const size_t lost = m_client->close();
    EXPECT_GT(lost, 0u);
    EXPECT_EQ(readAll(*m_server, first.size()).size(), first.size() - lost);
}

TEST_F(PipeTest, waitsEndWhenSomebodyWantsIt) {
    connect();
    host::AbortFlag abort = false;
    std::thread aborter([&] { abort = true; });
    EXPECT_EQ(m_server->read(m_buffer, {-1ms, &abort}).code(), 1223u);
    aborter.join();

    std::thread closer([&] { m_server->close(); });
    EXPECT_EQ(m_server->read(m_buffer, noLimit).code(), 109u);
    closer.join();
}

}  // namespace
