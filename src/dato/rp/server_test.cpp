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
    const tavlo::Capture log(tavlo::Category::DATO);
    EXPECT_THROW(Call<void()>(service.client, "run", 20)(), CallTimeout);
    EXPECT_THROW(Call<void()>(service.client, "next", 20)(), CallTimeout);
    while (
        !log.contains("TransportServerIPC -- received [|Ldato::rp::detail::InvokeBind|81|"
                      "bindName=next"))
        std::this_thread::yield();  // then the first has arrived for sure
    host::shiftClocks({}, std::chrono::seconds(1));
    mayGoOn.set_value();
    EXPECT_THROW(Call<void()>(service.client, "next")(), NoSuchBind);
    EXPECT_EQ(runs, 0);
}

TEST_F(ServerTest, secretArgumentsStayOutOfTheLog) {
    const tavlo::Capture log(tavlo::Category::DATO);
    const auto fail = [](const std::string&, int) { throw std::runtime_error("refused"); };
    const auto secret = m_server->createBind("cb-submitAccessKey", fail);
    const auto other = m_server->createBind("other", fail);
    listen();
    TestClient service;
    for (const char* name : {"cb-submitAccessKey", "other"}) {
        const std::string argument = "key for " + std::string(name);
        EXPECT_THROW((Call<void(std::string, int)>(service.client, name)(argument, 1)), Exception);
        EXPECT_THROW(Call<void(std::string)>(service.client, name)(argument), IncorrectArguments);
    }
    EXPECT_TRUE(log.contains("args: withheld -- refused"));
    EXPECT_FALSE(log.contains("key for cb-submitAccessKey"));
    EXPECT_TRUE(log.contains("args: |Lkey for other|1| -- refused"));
}

}  // namespace
}  // namespace dato::rp
