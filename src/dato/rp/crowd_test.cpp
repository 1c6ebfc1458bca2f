/*
 * Lets many clients connect, subscribe, call and leave at random, while a thread in the server's
 * process keeps publishing and withdrawing an event and a bind. serve() runs in that process,
 * live() is one connection from start to end, and each thread of the test goes through several
 * lives in turn. The test checks that doubled numbers come back right and that nothing is thrown
 * but the failures expected for a withdrawn name.
 */
#include <gtest/gtest.h>

#include <random>
#include <thread>
#include <vector>

#include "dato/rp/call.h"
#include "dato/rp/testing.h"
#include "host/test_process.h"
#include "host/testing.h"

// Races show under ThreadSanitizer, in both processes. For a longer run: --gtest_repeat=20.

namespace dato::rp {
namespace {

// The service may still count the connection that each had before.
constexpr int clients = TransportServerIPC::maxClientsPerUser / 2;
constexpr int livesPerClient = 8;

void serve(const std::function<void()>& ready) {
    TestServer service;
    Notify<int> steady;
    service.server.publish("steady", steady);
    // Each call also raises an event, so the crowd's calls feed its own subscriptions. Declared
    // after the event it uses, the bind is destroyed before it.
    const auto twice = service.server.createBind("twice", [&](int number) {
        steady(number);
        return 2 * number;
    });
    CThread restless;
    restless.start([&] {
        while (!AThread::current().isStopRequested()) {
            Notify<int> fleeting;
            service.server.publish("fleeting", fleeting);
            const auto bind = service.server.createBind("fleeting", [] {});
            // Without subscribers the 20 events pass at once and the name soon vanishes. With one
            // throughout, the pauses stretch its life to roughly 20 ms.
            for (int i = 0; i < 20; ++i) {
                fleeting(i);
                if (!fleeting.noSubscribers())
                    interruptibleSleep(std::chrono::milliseconds(1));
            }
        }
    });
    service.run(ready);
}

void live(std::minstd_rand& random) {
    TestClient service;
    std::vector<std::unique_ptr<Subscription>> subscriptions;
    int heard = 0;
    const bool onContext = random() % 2;
    const CallDelegator* delegator = onContext ? &service.context.getCallDelegator() : nullptr;
    const Call<int(int)> twice(service.client, "twice");
    for (int steps = random() % 20; steps > 0; --steps) {
        switch (random() % 5) {
            case 0:
                subscriptions.push_back(service.client.subscribe(
                    "steady", [&](int number) { heard += number; }, delegator, random() % 2));
                break;
            case 1:
                // The event may just be withdrawn, so this failure is expected. Others reach
                // EXPECT_NO_THROW.
                try {
                    subscriptions.push_back(service.client.subscribe(
                        "fleeting", [&](int number) { heard += number; }, delegator, true));
                } catch (const NoSuchPublish&) {
                }
                break;
            case 2:
                // An empty list would also make the remainder a division by zero.
                if (!subscriptions.empty())
                    subscriptions.erase(subscriptions.begin() + random() % subscriptions.size());
                break;
            case 3:
                try {
                    Call<void()>(service.client, "fleeting")();
                } catch (const NoSuchBind&) {
                }
                break;
            default:
                const int number = random() % 1000;
                EXPECT_EQ(twice(number), 2 * number);
        }
    }
}

TEST(Crowd, comesAndGoes) {
    const host::TestHost machine;
    const host::TestProcess process(serve);
    std::vector<std::thread> crowd;
    for (int client = 0; client < clients; ++client)
        crowd.emplace_back([client] {
            // Fixed seeds repeat each thread's choices from run to run. They start at 1 because
            // this generator treats a seed of 0 like 1, which would give two clients the same
            // sequence.
            std::minstd_rand random(client + 1);
            for (int lives = livesPerClient; lives > 0; --lives)
                EXPECT_NO_THROW(live(random));
        });
    for (std::thread& client : crowd)
        client.join();
}

}  // namespace
}  // namespace dato::rp
