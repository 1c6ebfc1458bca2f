#include "net/threaded_connector.h"

#include <gmock/gmock.h>

#include <latch>

#include "peers/server.h"
#include "runtime/thread.h"
#include "socket/socket_watch.h"

using namespace net;
using testing::ElementsAre;

namespace {

class FakeJob : public ConnectJob {
public:
    explicit FakeJob(std::function<int(const host::AbortFlag&)> connect)
        : m_connect(std::move(connect)) {}
    explicit FakeJob(int result) : FakeJob([=](const host::AbortFlag&) { return result; }) {}

    int Connect(const host::Wait& wait) override { return m_connect(*wait.abort); }

private:
    std::function<int(const host::AbortFlag&)> m_connect;
};

int waitForAbort(const host::AbortFlag& abort) {
    while (!abort)
        interruptibleSleep(std::chrono::milliseconds(5));
    return Cancelled;
}

class Connector : public testing::Test {
protected:
    void add(auto what) { m_connector.addJob(std::make_shared<FakeJob>(what)); }
    void run(const ThreadedConnector::Limits& limits, ThreadedConnector::OnIdle onIdle = {}) {
        m_connector.run(
            limits,
            [this](ConnectJob&, int result) {
                m_results.push_back(result);
                if (result == Connected)
                    m_connector.shutdown();
                if (result == 7)
                    throw std::runtime_error("can't store it");
            },
            std::move(onIdle));
    }

    ThreadedConnector m_connector;
    std::vector<int> m_results;
};

TEST_F(Connector, triesInTurnUntilOneWorks) {
    add(5);
    add([](const host::AbortFlag&) -> int { throw std::runtime_error("broken"); });
    add(7);
    int questions = 0;
    run({}, [&](const host::AbortFlag&) {
        if (questions++ == 0) {
            add(6);
            add(Connected);
            add(8);
        }
    });
    EXPECT_THAT(m_results, ElementsAre(5, Failed, 7, 6, Connected));
    EXPECT_EQ(questions, 1);

    // The next run begins anew.
    m_results.clear();
    add(9);
    run({});
    EXPECT_THAT(m_results, ElementsAre(9));
}

TEST_F(Connector, triesSideBySide) {
    // None ends before all have begun, and the last comes while the others are at work.
    std::latch allAtWork(3);
    const auto meet = [&](const host::AbortFlag& abort) {
        allAtWork.arrive_and_wait();
        return waitForAbort(abort);
    };
    add(meet);
    add(meet);
    run({.threads = 3}, [&](const host::AbortFlag&) {
        add([&](const host::AbortFlag&) {
            allAtWork.arrive_and_wait();
            return int(Connected);
        });
    });
    EXPECT_THAT(m_results, ElementsAre(Connected));
}

TEST_F(Connector, givesTheBetterOnesAHeadStart) {
    const auto first = [&](auto better, std::chrono::milliseconds headStart) {
        m_results.clear();
        m_connector.addJob(std::make_shared<FakeJob>(1), 2);
        m_connector.addJob(std::make_shared<FakeJob>(Connected), 1);
        add(better);
        run({.headStart = headStart});
        return m_results;
    };
    const auto slow = [](const host::AbortFlag&) {
        interruptibleSleep(std::chrono::milliseconds(300));
        return 2;
    };
    EXPECT_THAT(first(slow, std::chrono::minutes(1)), ElementsAre(2, Connected));
    EXPECT_THAT(first(waitForAbort, std::chrono::milliseconds(20)), ElementsAre(Connected));

    // Also when all of them are silent, and those of the next rank.
    m_results.clear();
    for (size_t i = 0; i < 4; ++i)
        m_connector.addJob(std::make_shared<FakeJob>(waitForAbort), i / 2);
    m_connector.addJob(std::make_shared<FakeJob>(Connected), 2);
    run({.all = {std::chrono::seconds(20)},
         .threads = 2,
         .headStart = std::chrono::milliseconds(20)});
    EXPECT_THAT(m_results, ElementsAre(Connected));
}

TEST_F(Connector, triesTheNextBesideASilentOne) {
    const auto first = [&](auto what, std::chrono::milliseconds lead) {
        m_results.clear();
        add(what);
        add(Connected);
        run({.threads = 2, .lead = lead});
        return m_results;
    };
    EXPECT_THAT(first(2, std::chrono::minutes(1)), ElementsAre(2, Connected));
    EXPECT_THAT(first(waitForAbort, std::chrono::milliseconds(20)), ElementsAre(Connected));

    // Those that fail at once take no time of their own.
    const auto start = std::chrono::steady_clock::now();
    add(waitForAbort);
    for (int i = 0; i < 20; ++i)
        add(2);
    add(Connected);
    run({.threads = 2, .lead = std::chrono::milliseconds(200)});
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(2));
}

TEST_F(Connector, leavesTimeForTheLast) {
    // Never look at the flag: what they wait for ends with their share.
    peers::Server silent(peers::stall);
    const auto hang = [&](const host::AbortFlag&) {
        CTCPSocket socket;
        socket.connect("127.0.0.1", silent.port());
        char byte;
        int error = 0;
        socket.read(CTCPSocket::WaitSome, &byte, 1, error);
        return error;
    };
    for (int i = 0; i < 4; ++i)
        add(hang);
    add(Connected);
    run({.all = {std::chrono::seconds(2)}});
    EXPECT_EQ(m_results.back(), Connected);
    EXPECT_EQ(m_results.size(), 5);
}

TEST_F(Connector, endsInTimeWhateverTheJobsDo) {
    add(waitForAbort);
    run({.all = {std::chrono::milliseconds(50)}});
    EXPECT_THAT(m_results, ElementsAre());
    {
        const SocketWatch watch({std::chrono::milliseconds(50)});
        add(waitForAbort);
        run({});
        EXPECT_THAT(m_results, ElementsAre());
    }

    // A job that doesn't come back is left behind, and nobody hears of it later.
    const auto end = std::make_shared<std::latch>(1);
    const auto ended = std::make_shared<std::latch>(1);
    add([=](const host::AbortFlag&) {
        end->wait();
        ended->count_down();
        return int(Connected);
    });
    run({.all = {std::chrono::milliseconds(50)}});
    end->count_down();
    ended->wait();
    EXPECT_THAT(m_results, ElementsAre());
}

TEST_F(Connector, endsWithTheThreadThatWaits) {
    add(waitForAbort);
    CThread thread;
    thread.start([this] { run({}); });
}

}  // namespace
