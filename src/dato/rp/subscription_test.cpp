/*
 * Tests subscriptions between two processes: serve() runs in the other one and offers the event,
 * while the tests subscribe here and steer it through calls. What handlers receive goes into an
 * Inbox, where the test waits for it. The last test speaks the protocol itself, without a Client.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

#include "dato/rp/call.h"
#include "dato/rp/testing.h"
#include "host/test_process.h"
#include "host/testing.h"
#include "ipc/client.h"

using testing::MatchesRegex;

namespace dato::rp {
namespace {

// A service with the event "state", and binds by which the test sees and moves it.
void serve(const std::function<void()>& ready) {
    TestServer service;
    Server& server = service.server;
    // On the heap, so that "withdraw" can destroy it while the service runs.
    auto state = std::make_unique<Notify<std::string, int>>();
    server.publish("state", *state);

    std::string lastSubscribe;
    signals::has_slots slots;
    // Notes the arguments of a subscription as they came in, before they are unpacked.
    service.transport.eventMessageReceived.connect(
        &slots, [&](TransportServerIPC::Received& received) {
            auto* request = dynamic_cast<const detail::InvokeBind*>(&received.message);
            if (request && *request->bindName == "__pubsub_subscribe")
                lastSubscribe = *request->args;
        });

    const auto args = server.createBind("lastSubscribe", [&] { return lastSubscribe; });
    const auto set = server.createBind(
        "set", [&](const std::string& text, int number) { (*state)(text, number); });
    const auto isWatched = server.createBind("isWatched", [&] { return !state->noSubscribers(); });
    // Leaves the pointer null, so a test must call neither "set" nor "isWatched" after this.
    const auto withdraw = server.createBind("withdraw", [&] { state.reset(); });
    // Comes last, so that the event and all binds exist before readiness can be reported.
    service.run(ready);
}

// What has been delivered, in its order.
class Inbox {
public:
    void add(std::string text) {
        const std::lock_guard lock(m_mutex);
        m_texts.push_back(std::move(text));
        m_changed.notify_all();
    }
    std::string next() {
        std::unique_lock lock(m_mutex);
        // A delivery that never comes fails the comparison in the test after a minute, instead of
        // hanging it.
        if (!m_changed.wait_for(lock, std::chrono::minutes(1), [&] { return !m_texts.empty(); }))
            return "nothing";
        std::string text = std::move(m_texts.front());
        m_texts.pop_front();
        return text;
    }
    // Tells only about this moment, so call it when something else proves that a delivery would
    // have arrived.
    bool isEmpty() {
        const std::lock_guard lock(m_mutex);
        return m_texts.empty();
    }

private:
    std::mutex m_mutex;
    std::condition_variable m_changed;
    std::deque<std::string> m_texts;
};

class SubscriptionTest : public testing::Test {
protected:
    std::unique_ptr<Subscription> subscribe(Inbox& inbox, bool fetchLast,
                                            const CallDelegator* delegator = nullptr) {
        return m_client.subscribe(
            "state",
            [&inbox](const std::string& text, int number) {
                inbox.add(text + std::to_string(number));
            },
            delegator, fetchLast);
    }

    host::TestHost m_machine;
    // Declared before the client, so that the service is up when that connects and goes only after
    // it.
    host::TestProcess m_process{serve};
    TestClient m_service;
    Client& m_client = m_service.client;
    Call<void(std::string, int)> m_set{m_client, "set"};
    Call<bool()> m_isWatched{m_client, "isWatched"};
    Call<void()> m_withdraw{m_client, "withdraw"};
    // Handlers keep references to these. Subscriptions are locals of the tests, and so end first.
    Inbox m_first, m_second;
};

TEST_F(SubscriptionTest, deliversTheLastValueAndAllThatFollow) {
    const auto before = subscribe(m_first, true);  // there is no value yet
    // The event's name, the subscription's serial number and the wish for the last value.
    EXPECT_THAT(Call<std::string()>(m_client, "lastSubscribe")(),
                MatchesRegex("\\|Lstate\\|[0-9]+\\|1\\|"));
    // The text contains the archive's own separator and has to arrive whole.
    m_set("a|", 1);
    EXPECT_EQ(m_first.next(), "a|1");

    // The second is for this process only, and so is the last value for this subscription.
    TestContext ownThread;
    auto second = subscribe(m_second, true, &ownThread.getCallDelegator());
    EXPECT_EQ(m_second.next(), "a|1");
    m_set("b", 2);
    EXPECT_EQ(m_first.next(), "b2");
    EXPECT_EQ(m_second.next(), "b2");

    second.reset();
    m_set("c", 3);
    EXPECT_EQ(m_first.next(), "c3");
    EXPECT_TRUE(m_second.isEmpty());
    // The process is still subscribed for the first one, so ending the second must not have told
    // the service to stop.
    EXPECT_TRUE(m_isWatched());
}

TEST_F(SubscriptionTest, endsOnEitherSide) {
    EXPECT_THROW(m_client.subscribe("nothing", [] {}), NoSuchPublish);
    // The result isn't kept, so the subscription ends with this very statement.
    subscribe(m_first, false);
    EXPECT_FALSE(m_isWatched());

    signals::has_slots slots;
    const auto subscription = subscribe(m_first, false);
    subscription->eventUnsubscribed.connect(&slots, [&](Subscription*, UnsubscribeReason reason) {
        m_second.add("end " + std::to_string(int(reason)));
    });
    m_withdraw();
    EXPECT_EQ(m_second.next(), "end 1");
    // It has ended already, so there is no second signal.
    subscription->unsubscribe();
    EXPECT_TRUE(m_second.isEmpty());
    EXPECT_THROW(subscribe(m_first, false), NoSuchPublish);
}

TEST_F(SubscriptionTest, mayDieByItsOwnEnd) {
    signals::has_slots slots;
    // Once ended by this side, once by the service, which come to the same signal by different
    // paths.
    for (const bool isWithdrawn : {false, true}) {
        auto subscription = subscribe(m_first, false);
        subscription->eventUnsubscribed.connect(&slots, [&] {
            // Destroys the subscription while it emits. When the test called unsubscribe(), the
            // destructor calls it again, but that end() returns at once because hasEnded is set,
            // and the outer call goes on with its own copy of the receiver.
            subscription.reset();
            m_second.add("gone");
        });
        if (isWithdrawn)
            m_withdraw();
        else
            subscription->unsubscribe();
        EXPECT_EQ(m_second.next(), "gone");
    }
}

TEST_F(SubscriptionTest, failingHandlersHarmNobody) {
    // This one reads a text as a number, and one value too many.
    const auto wrong = m_client.subscribe("state", [](int, int, int) { FAIL(); });
    const auto throwing = m_client.subscribe(
        "state", [](const std::string&) { throw std::runtime_error("no"); },
        &m_service.context.getCallDelegator());
    const auto good = subscribe(m_first, false);
    // Several rounds, because harm done by a failure might show only with the next value.
    for (int i = 0; i < 3; ++i) {
        m_set("x", i);
        EXPECT_EQ(m_first.next(), "x" + std::to_string(i));
    }
}

TEST_F(SubscriptionTest, outlivesItsClient) {
    auto other = std::make_unique<TestClient>();
    const auto subscription = other->client.subscribe("state", [](const std::string&) {});
    const Call<bool()> isWatched(other->client, "isWatched");
    EXPECT_TRUE(isWatched());
    // The subscription and the call object both live on. The one must still be destructible, the
    // other has to throw.
    other.reset();
    EXPECT_THROW(isWatched(), std::runtime_error);
    // The service hears of it on another connection than our question.
    while (m_isWatched())
        std::this_thread::yield();
}

// What any program sends and gets that speaks the protocol.
TEST_F(SubscriptionTest, onTheWire) {
    // Set before connecting, so that there is a last value to fetch.
    m_set("x", 5);
    auto stream = ipc::connect("agent");
    const auto receive = [&] { return io::fromText(stream->readMessage({}).value()); };

    detail::InvokeBind request;
    request.bindName.set("__pubsub_subscribe");
    request.args.set("|Lstate|7|1|");
    request.wantResponse.set(true);
    request.timeout_ms.set(60'000);
    EXPECT_TRUE(stream->writeMessage(io::toText(request), {}));

    // The last value is sent ahead of the answer to the request. It bears the serial number 7, so
    // it is meant for that subscription alone.
    const auto last = receive();
    const auto* notify = dynamic_cast<const detail::SubscriptionNotify*>(last.get());
    ASSERT_TRUE(notify);
    EXPECT_EQ(*notify->subscriptionSerialNum, 7u);
    EXPECT_EQ(*notify->args, "|Lx|5|");

    const auto answer = receive();
    const auto* response = dynamic_cast<const detail::InvokeBindResponse*>(answer.get());
    ASSERT_TRUE(response);
    // An answer is matched to its request by the sequence number.
    EXPECT_EQ(*response->responseForMsgSeq, *request.msgSeq);
    EXPECT_EQ(*response->returnValue, "|L1|");

    // A new value goes to all of the client's subscriptions to the event, and so carries no serial
    // number.
    m_set("y", 6);
    const auto next = receive();
    EXPECT_FALSE(
        dynamic_cast<const detail::SubscriptionNotify&>(*next).subscriptionSerialNum.isSet());

    stream.reset();  // gone without a word, and forgotten as soon as the server sees it
    while (m_isWatched())
        std::this_thread::yield();
}

}  // namespace
}  // namespace dato::rp
