#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <atomic>

#include "dato/io/transport_client_ipc.h"
#include "dato/io/transport_server_ipc.h"
#include "host/test_process.h"
#include "host/testing.h"
#include "ipc/client.h"
#include "log/config.h"
#include "runtime/testing.h"

namespace dato::io {
namespace {

constexpr int longEnough = 60'000;

class TransportTest : public testing::Test {
protected:
    TransportTest() { mo::registerClasses<Message>(); }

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
        answer->responseForMsgSeq.set(*request.msgSeq);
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
        message.actor.value().clientId.set(-7);
        message.actor.value().username.set("Ada");
        const auto answer = client.sendMessage(message, longEnough);
        ASSERT_TRUE(answer);
        EXPECT_EQ(*answer->actor->username, "Ada");
        EXPECT_GT(*answer->actor->clientId, previous);
        previous = *answer->actor->clientId;
        EXPECT_EQ(m_server.peerIdentity(std::to_string(previous)).pid, getpid());
        EXPECT_THROW(client.connect("agent"), std::runtime_error);
        EXPECT_TRUE(client.sendMessage(message, longEnough));
    }
    EXPECT_EQ(m_server.peerIdentity("0").pid, 0);
    EXPECT_THROW(m_server.sendMessage("0", Message()), std::runtime_error);
}

TEST_F(TransportTest, garbageDoesNoHarm) {
    serve(answerTo);
    const auto stream = ipc::connect("agent");
    const std::string good = toText(Message());
    for (const std::string& garbage :
         {std::string(), std::string(1, '\0'), std::string("|L"), std::string("|Lx::Y|4711|a=b|\t"),
          std::string("|B\xff\xff"), good.substr(0, good.size() / 2), std::string(100'000, '|')})
        EXPECT_TRUE(stream->writeMessage(garbage, longEnough));
    EXPECT_TRUE(stream->writeMessage(good, longEnough));
    std::string answer;
    EXPECT_TRUE(stream->readMessage(answer, longEnough));
    EXPECT_TRUE(fromText(answer));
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
    EXPECT_THROW(bad.sendMessage(message, longEnough), ipc::StreamError);
    EXPECT_TRUE(good.sendMessage(Message(), longEnough));
    bad.connect("agent");
    EXPECT_TRUE(bad.sendMessage(Message(), longEnough));
}

TEST_F(TransportTest, clientsCanBeTurnedAway) {
    std::atomic<bool> isOpen = false;
    m_server.eventVerifyStream.connect(&m_slots, [&](ipc::MessageStream* stream) {
        if (stream->peerIdentity().pid == getpid() && !isOpen)
            throw std::runtime_error("not now");
    });
    serve(answerTo);
    TransportClientIPC early(m_context), late(m_context);
    early.connect("agent");
    EXPECT_THROW(early.sendMessage(Message(), longEnough), ipc::StreamError);
    isOpen = true;
    late.connect("agent");
    EXPECT_TRUE(late.sendMessage(Message(), longEnough));
}

TEST_F(TransportTest, secretsStayOutOfTheLog) {
    serve(answerTo);
    TransportClientIPC client(m_context);
    client.connect("agent");
    const tavlo::Capture log(tavlo::Category::DATO);
    for (const char* bind : {"gotProxyCredentials", "cb-submitAccessKey", "other"}) {
        Message message;
        message.actor.value().username.set(bind);
        message.actor.value().context.set("pass-for-" + std::string(bind));
        client.sendMessage(message, longEnough);
    }
    EXPECT_FALSE(log.contains("pass-for-gotProxyCredentials"));
    EXPECT_FALSE(log.contains("pass-for-cb-submitAccessKey"));
    EXPECT_TRUE(log.contains("pass-for-other"));
    EXPECT_TRUE(log.contains("sending [withheld, "));
    EXPECT_TRUE(log.contains("received [withheld, "));
}

// Somebody has taken the endpoint's name while the service was down.
TEST(TransportClientIPC, trustsNoOtherUser) {
    if (geteuid() != 0)
        GTEST_SKIP() << "only root can act as somebody else";
    const host::TestHost machine;
    const std::string folder = machine.path() + "run";
    mkdir(folder.c_str(), 0777);
    chmod(folder.c_str(), 0777);
    constexpr uid_t nobody = 65534;
    const host::TestProcess impostor(
        [](const auto& ready) {
            const auto listener = host::PipeListener::open("agent", host::AccessRule::localUsers());
            if (listener)
                ready();
            pause();
        },
        nobody);

    TestContext context;
    TransportClientIPC client(context);
    EXPECT_THAT([&] { client.connect("agent"); },
                testing::ThrowsMessage<std::runtime_error>("server is not trusted [agent]"));
    EXPECT_THROW(client.postMessage(Message()), std::runtime_error);
}

}  // namespace
}  // namespace dato::io
