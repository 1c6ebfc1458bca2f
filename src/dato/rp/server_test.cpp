/*
 * Runs a server and its clients in one process, each with a context of its own, while the test
 * body drives both sides. Binds and events are registered first, then the server listens and
 * clients connect. Much of the ordering rests on calls being taken in turn: once a later call is
 * answered, what the same client sent before has been dealt with. Where a handler must be caught
 * halfway, promises hold it up and let it go.
 */
#include "dato/rp/server.h"

#include <gtest/gtest.h>

#include <atomic>
#include <future>
#include <map>
#include <optional>
#include <thread>

#include "dato/io/log_stream.h"
#include "dato/rp/call.h"
#include "dato/rp/testing.h"
#include "host/clock.h"
#include "host/testing.h"
#include "log/config.h"

using namespace std::chrono_literals;

namespace dato::rp {
namespace {

class ServerTest : public testing::Test {
protected:
    ServerTest() { contrib::TavloLogStream::install(); }

    void listen() { m_transport.listen("agent", FilePerms::ownerOnly()); }

    host::TestHost m_machine;
    TestContext m_context;
    // Optional, so that a test can destroy the server early. It is built from the context, which
    // therefore has to be declared before it.
    std::optional<Server> m_server{m_context};
    // Refers into the server, so it must not be used after a reset of m_server.
    TransportServerIPC& m_transport = m_server->transport();
};

TEST_F(ServerTest, aNameBelongsToOne) {
    auto bind = m_server->createBind("name", [] {});
    EXPECT_THROW(m_server->createBind("name", [] {}), DuplicateBind);
    // Has to come before the assignment: createBind() runs while the old bind is still held, and
    // would find the name taken.
    bind.reset();
    bind = m_server->createBind("name", [] {});

    Notify<> first, second;
    EXPECT_THROW(first(), std::runtime_error);
    m_server->publish("name", first);
    // The same event under its own name again is no duplicate.
    m_server->publish("name", first);
    EXPECT_THROW(m_server->publish("name", second), DuplicatePublish);
    // Moves the event, which frees "name" for the second one.
    m_server->publish("other", first);
    m_server->publish("name", second);
    EXPECT_THROW(Server::currentInvokation(), std::runtime_error);

    m_server.reset();  // before what is registered with it
    EXPECT_THROW(first(), std::runtime_error);
    EXPECT_TRUE(first.noSubscribers());
}

TEST_F(ServerTest, aFunctionMayBelongToManyObjects) {
    const std::map<std::string, int> sizes{{"a", 1}, {"b", 2}};
    const auto bind = m_server->createBind("size", [&] {
        const auto object = sizes.find(Server::currentObjectId());
        if (object == sizes.end())
            throw detail::NoSuchObject();
        return object->second;
    });
    listen();
    TestClient service;
    const auto sizeOf = [&](const char* id) {
        // The last argument is the object id that the handler reads with currentObjectId().
        return Call<int()>(service.client, "size", Client::defaultWait, id)();
    };
    EXPECT_EQ(sizeOf("a"), 1);
    EXPECT_EQ(sizeOf("b"), 2);
    const tavlo::Capture log(tavlo::Category::DATO, tavlo::Level::ERROR);
    // The handler throws the same in both cases. What the caller gets depends on whether the call
    // named an object.
    EXPECT_THROW(sizeOf("c"), NoSuchObject);
    EXPECT_THROW(sizeOf(""), MissingObjectId);
    EXPECT_TRUE(log.contains("nonexistent object for bindName: 'size', objectId: c and args: |L"));
    EXPECT_TRUE(log.contains("object id was missing for bindName: 'size' and args: |L"));
}

TEST_F(ServerTest, anEventMayBeForSomeOnly) {
    std::string member;
    Notify<int> event;
    m_server->publish("event", event, [&](const io::Actor& who, const std::string& name, uint32_t) {
        return name == "event" && std::to_string(*who.clientId) == member;
    });
    const auto who =
        m_server->createBind("who", [] { return Server::currentInvokation().address; });
    listen();
    TestClient inside, outside;
    // The address is the client's id as text, which is what the authorizer compares. It is set
    // before anybody subscribes, so the authorizer doesn't read it while it changes.
    member = Call<std::string()>(inside.client, "who")();
    // Nobody is subscribed yet. The value reaches the subscription below only because that asks
    // for the last one.
    event(7);

    std::promise<int> last;
    const auto subscription =
        inside.client.subscribe("event", [&](int value) { last.set_value(value); }, nullptr, true);
    EXPECT_EQ(last.get_future().get(), 7);

    const tavlo::Capture log(tavlo::Category::DATO, tavlo::Level::DBG1);
    EXPECT_THROW(outside.client.subscribe("event", [](int) {}), SubscribeDenied);
    EXPECT_TRUE(log.contains("permission denied when dato::io::Actor:"));
    EXPECT_TRUE(log.contains(" subscribed to event"));

    std::atomic<int> heard = 0;
    signals::has_slots slots;
    // Counts below the client, so that a message is noticed even if no subscription there would
    // take it.
    outside.transport.eventMessageReceived.connect(&slots, [&] { ++heard; });
    // Asks for the last value directly, without having subscribed. The authorizer has to be heeded
    // here as well.
    Call<void(std::string, uint32_t)>(outside.client, "__pubsub_fetch_last")("event", 1);
    // Without this, a count of zero could merely mean that a message hasn't been handled yet.
    outside.context.settle();
    EXPECT_EQ(heard, 0) << "nor by another door";
}

TEST_F(ServerTest, aDestroyedBindRunsNoMore) {
    std::promise<void> begun, mayEnd;
    // Needs no atomic: it is read only after the bind's destruction, which has to wait for the
    // running handler.
    bool hasEnded = false;
    auto bind = m_server->createBind("slow", [&] {
        begun.set_value();
        mayEnd.get_future().get();
        hasEnded = true;
    });
    listen();
    TestClient service;
    auto call = std::async([&] { Call<void()>(service.client, "slow")(); });
    begun.get_future().get();
    auto end = std::async([&] {
        bind.reset();
        return hasEnded;
    });
    // May come before or after the other thread starts to destroy the bind. Either way hasEnded
    // must be true by the time reset() returns.
    mayEnd.set_value();
    EXPECT_TRUE(end.get());
    // The call that was already running is still answered, though its bind is gone.
    call.get();
    EXPECT_THROW(Call<void()>(service.client, "slow")(), NoSuchBind);
}

// The service may be busy for longer than its callers wait.
TEST_F(ServerTest, whatNobodyWaitsForIsNotDone) {
    std::atomic<int> runs = 0;
    const auto bind = m_server->createBind("run", [&] { ++runs; });
    listen();
    TestClient service;
    std::promise<void> mayGoOn;
    // Holds up the thread that the handlers run on, so that the calls below pile up behind this.
    m_context.enqueue([&] { mayGoOn.get_future().get(); });
    const auto next = m_server->createBind("next", [] {});
    const tavlo::Capture log(tavlo::Category::DATO);
    EXPECT_THROW(Call<void()>(service.client, "run", {20ms})(), CallTimeout);
    EXPECT_THROW(Call<void()>(service.client, "next", {20ms})(), CallTimeout);
    while (
        !log.contains("TransportServerIPC -- received [|Ldato::rp::detail::InvokeBind|81|"
                      "bindName=next"))
        std::this_thread::yield();  // then the first has arrived for sure
    // Puts the calls well past their 20 ms, however little time has really gone by.
    host::shiftClocks({}, 1s);
    mayGoOn.set_value();
    // Queued behind the two stale calls, so its answer means that they have had their turn and the
    // count is final.
    Call<void()>(service.client, "next")();
    EXPECT_EQ(runs, 0);
}

// What a user has the service log must not push everything else out of the log.
TEST_F(ServerTest, aUserFillsOnlySoMuchOfTheLog) {
    const auto bind =
        m_server->createBind("log", [](const std::string& text) { LOG(DATO, ERROR) << text; });
    listen();
    const tavlo::Capture log(tavlo::Category::DATO, tavlo::Level::ERROR);
    // Ten clients with 20 calls of 5000 characters come to a million characters. Fewer than 150
    // lines of at most 2000 keep the log below 300,000. The share belongs to the user: a new
    // connection doesn't bring a new one.
    for (int i = 0; i < 10; ++i) {
        TestClient service;
        const Call<void(std::string)> callLog(service.client, "log");
        for (int j = 0; j < 20; ++j)
            callLog(std::string(5000, 'x'));
        // A name that the client makes up ends up in the log too, so it must be cut and counted
        // like the rest.
        EXPECT_THROW(Call<void()>(service.client, std::string(5000, 'x'))(), NoSuchBind);
    }
    const auto lines = log.texts();
    EXPECT_GT(lines.size(), 100);
    EXPECT_LT(lines.size(), 150);
    for (const std::string& line : lines)
        EXPECT_LE(line.size(), 2000);
    // The notice comes last, so nothing of the user's has got in after it.
    EXPECT_TRUE(lines.back().ends_with("has filled his share of the log for the next 10 minutes"));

    // Logged outside of a handler, so it isn't charged to any user.
    LOG(DATO, ERROR) << "the service's own";
    EXPECT_TRUE(log.contains("the service's own"));
    host::shiftClocks({}, 10min);
    TestClient service;
    Call<void(std::string)>(service.client, "log")("later");
    EXPECT_TRUE(log.contains("later"));
}

// A handler with a thread of its own.
class SlowHandler : public ServerTest {
protected:
    // Runs after the members below are built, so both binds exist before a client can connect.
    SlowHandler() { listen(); }

    // Builds the message by hand, so that a test can post a call and go on without waiting for its
    // answer.
    static detail::InvokeBind request(bool wantResponse) {
        detail::InvokeBind request;
        request.bindName.set("slow");
        request.args.set(ar::archiveToString(std::string("text")));
        request.wantResponse.set(wantResponse);
        // A minute, so that shifting the clocks by a second doesn't make this call late. If it is
        // dropped, that is for another reason.
        request.timeout_ms.set(60'000);
        return request;
    }
    // Lets the calls that wait for the thread have their turn.
    void release() {
        // Works once per test. Handlers that start later find the future ready and don't wait.
        m_mayEnd.set_value();
        m_worker.settle();
    }

    std::atomic<int> m_runs = 0;
    std::promise<void> m_mayEnd;
    // Shared, because several handler runs and the tasks that block the worker all wait for it.
    std::shared_future<void> m_end = m_mayEnd.get_future().share();
    // Declared before the bind, which is thus destroyed first, while the thread that its handler
    // runs on still exists.
    TestContext m_worker;
    std::unique_ptr<Server::Bind> m_bind = m_server->createBind(
        "slow",
        [this](const std::string& text) {
            ++m_runs;
            m_end.wait();
            if (text.empty())
                throw std::runtime_error("refused");
            // The address shows that the call's context is known on the worker's thread too.
            return text + Server::currentInvokation().address;
        },
        &m_worker.getCallDelegator());
    // Has no delegator, so it answers while the worker is blocked. Tests also call it to be sure
    // that the client's earlier messages have been taken in.
    const std::unique_ptr<Server::Bind> m_whoAmI =
        m_server->createBind("who", [] { return Server::currentInvokation().address; });
};

TEST_F(SlowHandler, holdsUpNobodyElse) {
    TestClient first, second, other;
    const auto call = [](TestClient& client, const std::string& text) {
        // Needs real threads, since both calls block until release().
        return std::async(std::launch::async, [&client, text] {
            return Call<std::string(std::string)>(client.client, "slow")(text);
        });
    };
    const std::string address = Call<std::string()>(first.client, "who")();
    auto answered = call(first, "I am "), refused = call(second, "");
    // From here on one slow call is inside the handler and the other waits for the worker.
    while (m_runs == 0)
        std::this_thread::yield();
    EXPECT_NE(Call<std::string()>(other.client, "who")(), address);
    EXPECT_EQ(m_runs, 1) << "one after the other";
    release();
    EXPECT_EQ(answered.get(), "I am " + address);
    EXPECT_THROW(refused.get(), Exception);
}

TEST_F(SlowHandler, isSparedWhatNobodyWaitsFor) {
    // Occupies the worker, so that the slow calls queue up without reaching the handler. Otherwise
    // the first would be counted at once.
    m_worker.enqueue([this] { m_end.wait(); });
    TestClient impatient;
    const Call<std::string()> who(impatient.client, "who");
    EXPECT_THROW((Call<std::string(std::string)>(impatient.client, "slow", {20ms})("late")),
                 CallTimeout);
    who();  // then the first has arrived
    std::string address;
    {
        TestClient leaving;
        address = Call<std::string()>(leaving.client, "who")();
        // The client goes at the end of this block, with its call still waiting for the worker.
        leaving.transport.postMessage(request(true));
    }
    // Waits until the transport has noticed that the client is gone.
    while (m_transport.peerIdentity(address).pid != 0)
        std::this_thread::yield();
    // Makes the 20 ms call overdue. The other has a minute left, so only its caller's departure
    // can stop it.
    host::shiftClocks({}, 1s);
    release();
    EXPECT_EQ(m_runs, 0);
}

TEST_F(SlowHandler, cannotBeFlooded) {
    m_worker.enqueue([this] { m_end.wait(); });
    // Two connections of the same user, who has ten places for both together.
    TestClient flood, other;
    // These fill all ten places, as the worker is blocked and none can finish.
    for (int i = 0; i < 10; ++i)
        flood.transport.postMessage(request(false));
    Call<std::string()>(flood.client, "who")();
    const Call<std::string(std::string)> slow(other.client, "slow");
    EXPECT_THROW(slow("one more"), CallDenied);
    // Returns when the worker has run the ten calls, so there is room for another.
    release();
    EXPECT_EQ(m_runs, 10);
    EXPECT_NO_THROW(slow("now"));
}

TEST_F(SlowHandler, mayEndWhileCallsWait) {
    m_worker.enqueue([this] { m_end.wait(); });
    TestClient client;
    client.transport.postMessage(request(false));
    Call<std::string()>(client.client, "who")();
    // Returns although the worker is blocked: a call that hasn't begun is not waited for, and
    // finds its bind gone when its turn comes.
    m_bind.reset();
    release();
    EXPECT_EQ(m_runs, 0);
}

// What only names attributes holds nothing of them.
static_assert(!detail::haveSecrets<std::string, mo::AttributeSet<io::Actor>>);
// A container of records counts as secret when the records do.
static_assert(detail::haveSecrets<int, std::vector<io::Actor>>);

struct Ticket : mo::Record<Ticket, 2100> {
    DATO_ATTRIBUTE(seat, 1, 0, std::string);
    DATO_ATTRIBUTE(code, 2, 1, std::string, .isSecret = true);
};

// The types say it, for arguments and results, in both processes, whether the call works or not.
TEST_F(ServerTest, secretsStayOutOfTheLog) {
    using Secret = ar::Secret<std::string>;
    const auto login = m_server->createBind("login", [](const Secret& password) {
        if (password.value == "secret 1")
            throw std::runtime_error("refused");
    });
    // The argument is harmless here. The result's type alone has to keep the call out of the log.
    const auto buy = m_server->createBind("buy", [](int number) {
        Ticket ticket;
        ticket.code.set("secret " + std::to_string(number));
        return ticket;
    });
    // The counterpart without secrets, to show that arguments are logged otherwise.
    const auto other = m_server->createBind(
        "other", [](const std::string&, int) { throw std::runtime_error("refused"); });
    listen();
    TestClient service;
    const tavlo::Capture log(tavlo::Category::DATO);

    const Call<void(Secret)> callLogin(service.client, "login");
    EXPECT_THROW(callLogin(std::string("secret 1")), Exception);
    callLogin(std::string("secret 2"));
    EXPECT_EQ(*Call<Ticket(int)>(service.client, "buy")(3).code, "secret 3");
    // No bind of this name exists, so the server has no handler types to go by.
    EXPECT_THROW((Call<void(Secret)>(service.client, "unknown")(std::string("secret 4"))),
                 NoSuchBind);
    EXPECT_THROW((Call<void(std::string, int)>(service.client, "other")("shown", 1)), Exception);

    // Client and server log into the same capture, and all four values start alike, so one search
    // covers everything.
    EXPECT_FALSE(log.contains("secret "));
    EXPECT_TRUE(log.contains("args: withheld -- refused"));
    EXPECT_TRUE(log.contains("args: |Lshown|1| -- refused"));
}

}  // namespace
}  // namespace dato::rp
