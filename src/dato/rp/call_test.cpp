/*
 * Runs calls against a real server in a second process and checks results, failures, timeouts and
 * the loss of the server. serve() is the body of that process and offers a few small binds; each
 * test starts it anew and talks to it through a TestClient.
 */
#include "dato/rp/call.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>
#include <thread>

#include "dato/rp/testing.h"
#include "host/test_process.h"
#include "host/testing.h"

using namespace std::chrono_literals;
using host::failureOf;
using testing::HasSubstr;

namespace dato::rp {
namespace {

void serve(const std::function<void()>& ready) {
    TestServer service;
    Server& server = service.server;
    const auto greet = server.createBind("greet", [](const std::string& name, int times) {
        return name + "|" + std::to_string(times);
    });
    // The text of a std::exception reaches the caller, whereas the int thrown below has none and
    // is reported as "unknown".
    const auto fail =
        server.createBind("fail", [] { throw std::runtime_error("the handler's text"); });
    const auto failOddly = server.createBind("failOddly", [] { throw 5; });
    const auto wait = server.createBind("wait", [](int milliseconds) {
        std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
        return milliseconds;
    });
    // Returns the text of the call before, so a later call can prove that an earlier one arrived.
    const auto remember =
        server.createBind("remember", [last = std::string()](const std::string& text) mutable {
            return std::exchange(last, text);
        });
    const auto caller = server.createBind("caller", [&] {
        const auto& invokation = Server::currentInvokation();
        return int(service.transport.peerIdentity(invokation.address).pid);
    });
    service.run(ready);
}

TEST(Call, reachesAnotherProcess) {
    const host::TestHost machine;
    host::TestProcess process(serve);
    TestClient service;
    Client& client = service.client;

    // The text contains the separator and the escape character of the archive, and both must
    // arrive unchanged.
    EXPECT_EQ((Call<std::string(std::string, int)>(client, "greet")("a|b\\c", 2)), "a|b\\c|2");
    // The service sees the process at the other end of the connection, which is this one.
    EXPECT_EQ(Call<int()>(client, "caller")(), getpid());

    EXPECT_EQ(failureOf<NoSuchBind>(Call<void()>(client, "nothing")),
              "no such remote binding found with name [nothing]");
    // The bind takes two values and gets one. The signature is checked only when the service reads
    // the second.
    EXPECT_EQ(failureOf<IncorrectArguments>([&] { Call<void(std::string)>(client, "greet")("x"); }),
              "incorrect arguments given for [greet] -- too few arguments");
    EXPECT_EQ(failureOf<Exception>(Call<void()>(client, "fail")),
              "remote binding threw an exception -- the handler's text");
    EXPECT_EQ(failureOf<Exception>(Call<void()>(client, "failOddly")),
              "remote binding threw an exception -- unknown");
}

TEST(Call, mayWaitForNoAnswer) {
    const host::TestHost machine;
    host::TestProcess process(serve);
    TestClient service;
    const Call<std::string(std::string)> remember(service.client, "remember");
    remember.post("first");
    // Getting "first" back shows that the posted call was carried out, and before this one.
    EXPECT_EQ(remember("second"), "first");
}

TEST(Call, lateAnswerDisturbsNoLaterCall) {
    const host::TestHost machine;
    host::TestProcess process(serve);
    TestClient service;
    // Gives up after 100 ms while the handler sleeps for 400. Its answer comes in during the calls
    // below, which must each get their own number and not the 400.
    const Call<int(int)> impatient(service.client, "wait", {100ms});
    EXPECT_THAT(failureOf<CallTimeout>([&] { impatient(400); }),
                HasSubstr("timed out waiting for synchronous response ("));
    const Call<int(int)> patient(service.client, "wait");
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ(patient(i), i);
}

TEST(Call, endsWithTheServer) {
    const host::TestHost machine;
    host::TestProcess process(serve);
    TestClient service;
    // Declared before the slots, so it is destroyed after them and the handler never meets a
    // promise that is gone.
    std::promise<void> isDisconnected;
    signals::has_slots slots;
    service.transport.eventDisconnected.connect(&slots, [&] { isDisconnected.set_value(); });

    // Waits in another thread, with a limit far beyond the test, so that only the end of the
    // server can finish it.
    auto call = std::async([&] { Call<int(int)>(service.client, "wait", {10min})(600'000); });
    std::this_thread::sleep_for(50ms);  // otherwise it ends before it waits, which is all right too
    process.kill();
    EXPECT_THROW(call.get(), ipc::StreamError);
    // Waits until the client has noticed the loss, so the last call surely starts without a
    // connection.
    isDisconnected.get_future().get();
    EXPECT_THROW(Call<void()>(service.client, "greet")(), std::runtime_error);
}

}  // namespace
}  // namespace dato::rp
