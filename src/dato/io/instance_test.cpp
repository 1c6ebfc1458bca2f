#include "dato/io/instance.h"

#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <string>
#include <utility>

#include "dato/io/transport_client_ipc.h"
#include "dato/io/transport_server_ipc.h"
#include "host/testing.h"
#include "runtime/testing.h"

using namespace std::chrono_literals;

namespace dato::io {
namespace {

TEST(Instance, standsForWhomTheProcessSays) {
    TestContext context;
    EXPECT_EQ(*Instance(context).actor.username, "null");
    defaultActor() = predefinedActors().system;
    Instance instance(context);
    EXPECT_EQ(*instance.actor.userId, -1002);
    instance.actor.username.set("Ada");
    EXPECT_EQ(*Instance(context).actor.username, "system");
}

// A thread that serves an endpoint and asks another.
class Partner {
public:
    Partner(const std::string& endpoint, std::function<void()> serve) : m_serve(std::move(serve)) {
        m_server.eventMessageReceived.connect(&m_slots, [this](auto& received) {
            m_serve();
            received.answer = std::make_unique<Message>();
            received.answer->responseForMsgSeq.set(*received.message.msgSeq);
        });
        m_server.listen(endpoint, FilePerms::ownerOnly());
    }

    void connect(const std::string& endpoint) { m_client.connect(endpoint); }
    // On its own thread.
    bool ask(host::Wait wait = {}) { return m_client.sendMessage(Message(), wait) != nullptr; }

    TestContext context;

private:
    const std::function<void()> m_serve;
    TransportServerIPC m_server{context};
    TransportClientIPC m_client{context};
    signals::has_slots m_slots;
};

class Deadlock : public testing::Test {
protected:
    Deadlock() {
        mo::registerClasses<Message>();
        Instance::setDeadlockHandler([this] { ++m_deadlocks; });
    }

    const host::TestHost m_machine;
    std::atomic<int> m_deadlocks = 0;
};

TEST_F(Deadlock, isSeenWhenAThreadWaitsForItself) {
    Partner partner("a", [] {});
    partner.connect("a");
    partner.context.enqueue([&] { EXPECT_FALSE(partner.ask({300ms})); });
    partner.context.settle();
    EXPECT_EQ(m_deadlocks, 1);
    EXPECT_TRUE(partner.ask()) << "another thread may wait";
    EXPECT_EQ(m_deadlocks, 1);
}

TEST_F(Deadlock, isSeenWhenTwoWaitForEachOther) {
    Partner first("a", [] {});
    Partner second("b", [&] { EXPECT_FALSE(second.ask({300ms})); });
    first.connect("b");
    second.connect("a");
    first.context.enqueue([&] { first.ask(); });
    first.context.settle();
    EXPECT_EQ(m_deadlocks, 1);
}

TEST_F(Deadlock, isNoneWhenTheFirstHasItsAnswer) {
    Partner first("a", [] {});
    Partner second("b", [&] { second.context.enqueue([&] { EXPECT_TRUE(second.ask()); }); });
    first.connect("b");
    second.connect("a");
    for (int i = 0; i < 100; ++i) {
        first.context.enqueue([&] { EXPECT_TRUE(first.ask()); });
        first.context.settle();
        second.context.settle();
    }
    EXPECT_EQ(m_deadlocks, 0);
}

}  // namespace
}  // namespace dato::io
