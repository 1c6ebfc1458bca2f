#include "dato/rp/server.h"

#include <gtest/gtest.h>

#include <atomic>
#include <future>
#include <optional>
#include <thread>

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
    void listen() { m_transport.listen("agent", FilePerms::ownerOnly()); }

    host::TestHost m_machine;
    TestContext m_context;
    TransportServerIPC m_transport{m_context};
    std::optional<Server> m_server{m_transport};
};

TEST_F(ServerTest, aNameBelongsToOne) {
    auto bind = m_server->createBind("name", [] {});
    EXPECT_THROW(m_server->createBind("name", [] {}), DuplicateBind);
    bind.reset();
    bind = m_server->createBind("name", [] {});

    Notify<> first, second;
    EXPECT_THROW(first(), std::runtime_error);
    m_server->publish("name", first);
    m_server->publish("name", first);
    EXPECT_THROW(m_server->publish("name", second), DuplicatePublish);
    m_server->publish("other", first);
    m_server->publish("name", second);
    EXPECT_THROW(Server::currentInvokation(), std::runtime_error);

    m_server.reset();  // before what is registered with it
    EXPECT_THROW(first(), std::runtime_error);
    EXPECT_TRUE(first.noSubscribers());
}

TEST_F(ServerTest, aDestroyedBindRunsNoMore) {
    std::promise<void> begun, mayEnd;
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
    mayEnd.set_value();
    EXPECT_TRUE(end.get());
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
    m_context.enqueue([&] { mayGoOn.get_future().get(); });
    const auto next = m_server->createBind("next", [] {});
    const tavlo::Capture log(tavlo::Category::DATO);
    EXPECT_THROW(Call<void()>(service.client, "run", {20ms})(), CallTimeout);
    EXPECT_THROW(Call<void()>(service.client, "next", {20ms})(), CallTimeout);
    while (
        !log.contains("TransportServerIPC -- received [|Ldato::rp::detail::InvokeBind|81|"
                      "bindName=next"))
        std::this_thread::yield();  // then the first has arrived for sure
    host::shiftClocks({}, 1s);
    mayGoOn.set_value();
    Call<void()>(service.client, "next")();
    EXPECT_EQ(runs, 0);
}

// What only names attributes holds nothing of them.
static_assert(!detail::haveSecrets<std::string, mo::AttributeSet<io::Actor>>);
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
    const auto buy = m_server->createBind("buy", [](int number) {
        Ticket ticket;
        ticket.code.set("secret " + std::to_string(number));
        return ticket;
    });
    const auto other = m_server->createBind(
        "other", [](const std::string&, int) { throw std::runtime_error("refused"); });
    listen();
    TestClient service;
    const tavlo::Capture log(tavlo::Category::DATO);

    const Call<void(Secret)> callLogin(service.client, "login");
    EXPECT_THROW(callLogin(std::string("secret 1")), Exception);
    callLogin(std::string("secret 2"));
    EXPECT_EQ(*Call<Ticket(int)>(service.client, "buy")(3).code, "secret 3");
    EXPECT_THROW((Call<void(Secret)>(service.client, "unknown")(std::string("secret 4"))),
                 NoSuchBind);
    EXPECT_THROW((Call<void(std::string, int)>(service.client, "other")("shown", 1)), Exception);

    EXPECT_FALSE(log.contains("secret "));
    EXPECT_TRUE(log.contains("args: withheld -- refused"));
    EXPECT_TRUE(log.contains("args: |Lshown|1| -- refused"));
}

}  // namespace
}  // namespace dato::rp
