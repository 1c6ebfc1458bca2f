#include "laspio/socket_event_loop.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <deque>
#include <functional>

#include "host/clock.h"
#include "peers/server.h"
#include "runtime/thread.h"

using namespace std::chrono_literals;
using laspio::Connection;
using laspio::StepStatus;
using laspio::Stream;

namespace {

constexpr int64_t hourMs = 3'600'000;

// Does what the test says; what that returns is its status.
class Handler : public laspio::ProtocolHandler {
public:
    using Process = std::function<StepStatus(Handler&, Stream&)>;

    explicit Handler(Process process, int64_t timeoutMs = hourMs)
        : ProtocolHandler(timeoutMs), m_process(std::move(process)) {}
    ~Handler() override { m_onEnd(); }

    void onStart(Stream& stream) override { m_onStart(*this, stream); }
    StepStatus process(Stream& stream) override { return m_process(*this, stream); }
    void onTimeout() override { ++m_timeouts; }

    std::function<void(Handler&, Stream&)> m_onStart = [](Handler&, Stream&) {};
    std::function<void()> m_onEnd = [] {};
    std::atomic<int> m_timeouts = 0;

private:
    Process m_process;
};

std::string take(Stream& stream) {
    std::string text(stream.readData());
    stream.consume(text.size());
    return text;
}

StepStatus echo(Handler& handler, Stream& stream) {
    if (!stream.isReadBufferEmpty())
        handler.queueOutput(take(stream));
    return StepStatus::Running;
}

StepStatus idle(Handler&, Stream&) {
    return StepStatus::Running;
}

void useAllDescriptors() {
    rlimit files;
    getrlimit(RLIMIT_NOFILE, &files);
    files.rlim_cur = files.rlim_max;
    setrlimit(RLIMIT_NOFILE, &files);
}

// A loop on a thread of its own, with connections to sockets of the test.
class SocketEventLoop : public testing::Test {
protected:
    ~SocketEventLoop() override { stop(); }

    void start() {
        m_thread.start("loop", [this] { m_loop.run(); });
    }
    void stop() {
        // An event comes after the beginning of run(), where an earlier stop() is forgotten.
        m_loop.runnableContext().getQueue().enqueue([this] { m_loop.stop(); });
        m_thread.wait();
    }
    // Runs the call on the loop's thread; returns after that.
    void onLoop(std::function<void()> call) {
        m_loop.runnableContext().getQueue().enqueue(std::move(call));
        m_loop.runnableContext().getQueue().waitForFlush();
    }

    // Returns when everything that was due or triggered has run.
    void settle() {
        onLoop([] {});
        onLoop([] {});
    }

    std::unique_ptr<Connection> connect(CTCPSocket& peer) {
        EXPECT_TRUE(peer.connect("127.0.0.1", m_listener.port()));
        auto socket = std::make_unique<CTCPSocket>();
        socket->donateConnectedSocketHandle(m_listener.accept(), "", 0, "", 0);
        return std::make_unique<Connection>(std::make_unique<laspio::TCPStream>(std::move(socket)));
    }
    // Before start(), or on the loop's thread.
    Handler& add(CTCPSocket& peer, Handler::Process process, int64_t timeoutMs = hourMs) {
        auto handler = std::make_unique<Handler>(std::move(process), timeoutMs);
        Handler& added = *handler;
        auto connection = connect(peer);
        connection->addProtocolHandler(std::move(handler));
        m_loop.addConnection(std::move(connection));
        return added;
    }
    size_t connectionCount() {
        settle();
        size_t count = 0;
        onLoop([&] { count = m_loop.connectionCount(); });
        return count;
    }
    void waitForConnectionCount(size_t count) {
        while (connectionCount() != count)
            std::this_thread::sleep_for(1ms);
    }

    peers::Listener m_listener;
    laspio::SocketEventLoop m_loop;
    CThread m_thread;
};

std::string receive(CTCPSocket& peer, size_t size) {
    std::string text(size, 0);
    int error = 0;
    text.resize(size_t(std::max(0, peer.read(CTCPSocket::WaitAll, text.data(), int(size), error))));
    return text;
}

TEST_F(SocketEventLoop, servesAThousandConnections) {
    useAllDescriptors();
    std::deque<CTCPSocket> peers(1000);
    for (CTCPSocket& peer : peers)
        add(peer, echo);
    start();
    for (int round = 0; round < 3; ++round) {
        for (CTCPSocket& peer : peers)
            peers::send(peer, "hello");
        for (CTCPSocket& peer : peers)
            ASSERT_EQ(receive(peer, 5), "hello");
    }
    for (size_t i = 0; i < peers.size(); i += 2)
        peers[i].close();
    waitForConnectionCount(500);
    peers::send(peers[999], "still there");
    EXPECT_EQ(receive(peers[999], 11), "still there");
}

TEST_F(SocketEventLoop, letsHandlersFollowEachOther) {
    CTCPSocket peer;
    auto connection = connect(peer);
    auto first = std::make_unique<Handler>(idle);
    first->m_onStart = [](Handler& handler, Stream&) {
        handler.queueOutput("first ");
        handler.finish();
    };
    auto second = std::make_unique<Handler>([](Handler& handler, Stream& stream) {
        if (stream.isReadBufferEmpty())
            return StepStatus::Running;
        handler.queueOutput(" " + take(stream) + " " + std::string(1 << 20, 'x'));
        return StepStatus::Finished;
    });
    second->m_onStart = [](Handler&, Stream& stream) {
        stream.writeHexChunk(std::make_shared<const std::string>(300, '-'));
        stream.writeLine(std::make_shared<const std::string>("second"));
    };
    // Comes before the handler's turn.
    second->queueOutput("early ");
    connection->addProtocolHandler(std::move(first));
    connection->addProtocolHandler(std::move(second));
    m_loop.addConnection(std::move(connection));
    start();

    const std::string greeting = "first early 12c:" + std::string(300, '-') + "second\n";
    EXPECT_EQ(receive(peer, greeting.size()), greeting);
    peers::send(peer, "bye");
    EXPECT_EQ(peers::readAll(peer), " bye " + std::string(1 << 20, 'x'));
    waitForConnectionCount(0);
}

TEST_F(SocketEventLoop, stopsReadingWhenThePeerDoes) {
    CTCPSocket peer;
    Stream* stream = nullptr;
    add(peer, echo).m_onStart = [&](Handler&, Stream& started) { stream = &started; };
    start();

    // Until neither side of the connection takes more.
    const std::string block(64 * 1024, 'x');
    size_t sent = 0;
    for (int quiet = 0; quiet < 100;) {
        int error = 0;
        const int count = peer.write(CTCPSocket::NoWait, block.data(), int(block.size()), error);
        ASSERT_GE(count, 0);
        sent += size_t(count);
        quiet = count > 0 ? 0 : quiet + 1;
        if (count == 0)
            std::this_thread::sleep_for(1ms);
    }
    onLoop([&] {
        EXPECT_GE(stream->writeBufferSize(), Connection::maximumWriteBuffer);
        EXPECT_LT(stream->writeBufferSize(),
                  Connection::maximumWriteBuffer + laspio::ReadBuffer::capacity);
    });

    EXPECT_EQ(receive(peer, sent).size(), sent);
    peers::send(peer, "goes on");
    EXPECT_EQ(receive(peer, 7), "goes on");
}

TEST_F(SocketEventLoop, endsABrokenConnectionThatHasMuchToSend) {
    CTCPSocket peer;
    add(peer, idle).m_onStart = [](Handler& handler, Stream&) {
        handler.queueOutput(std::string(20 << 20, 'x'));
    };
    start();
    settle();
    EXPECT_EQ(connectionCount(), 1u);
    peer.close();  // resets it, as there is something to read
    waitForConnectionCount(0);
}

TEST_F(SocketEventLoop, survivesRemovalInTheSameRound) {
    std::deque<CTCPSocket> peers(4);
    std::vector<Connection*> connections;
    int ended = 0;
    // Whoever comes first removes all, itself in the middle. The handlers' ends still want
    // something of the loop.
    const auto removeAll = [&](Handler& handler, Stream&) {
        for (Connection* connection : std::exchange(connections, {}))
            m_loop.removeConnection(*connection);
        m_loop.removeConnection(*handler.connection());
        handler.queueOutput("too late");
        handler.trigger();
        return StepStatus::Running;
    };
    for (CTCPSocket& peer : peers) {
        Handler& handler = add(peer, removeAll);
        handler.m_onEnd = [&] {
            ++ended;
            handler.trigger();
        };
        connections.push_back(handler.connection());
    }
    std::swap(connections[0], connections[2]);
    start();
    waitForConnectionCount(0);
    EXPECT_EQ(ended, 4);
}

TEST_F(SocketEventLoop, closesASilentConnection) {
    CTCPSocket talking, silent;
    add(talking, echo, 60'000);
    std::atomic<bool> hasEnded = false;
    Handler& handler = add(silent, echo, 60'000);
    handler.m_onEnd = [&] { hasEnded = handler.m_timeouts == 1; };
    start();
    settle();  // their times have begun
    for (int i = 0; i < 2; ++i) {
        peers::send(talking, "x");
        EXPECT_EQ(receive(talking, 1), "x");
        EXPECT_EQ(connectionCount(), 2u);
        host::shiftClocks(40s, 40s);
    }
    settle();  // the loop may have looked at the clock before
    EXPECT_EQ(peers::readAll(silent), "");
    waitForConnectionCount(1);
    EXPECT_TRUE(hasEnded);
    peers::send(talking, "x");
    EXPECT_EQ(receive(talking, 1), "x");
}

TEST_F(SocketEventLoop, waitsTenSecondsForLastWords) {
    CTCPSocket peer;
    add(peer, [](Handler& handler, Stream&) {
        handler.queueOutput(std::string(64 << 20, 'x'));
        return StepStatus::Close;
    });
    start();
    settle();
    host::shiftClocks(9s, 9s);
    EXPECT_EQ(connectionCount(), 1u);
    peers::send(peer, "nobody reads it any more");
    host::shiftClocks(2s, 2s);
    EXPECT_EQ(connectionCount(), 0u);
}

TEST_F(SocketEventLoop, goesOnAfterExceptions) {
    CTCPSocket peer, broken;
    add(peer, echo);
    add(broken, [](Handler&, Stream&) -> StepStatus { throw std::runtime_error("broken"); });
    start();
    onLoop([] { throw 1; });
    EXPECT_EQ(peers::readAll(broken), "");
    peers::send(peer, "x");
    EXPECT_EQ(receive(peer, 1), "x");
}

TEST_F(SocketEventLoop, refusesAConnectionWithoutASocket) {
    m_loop.addConnection(
        std::make_unique<Connection>(std::make_unique<laspio::TCPStream>(nullptr)));
    EXPECT_EQ(m_loop.connectionCount(), 0u);
}

TEST_F(SocketEventLoop, keepsToItsBandwidth) {
    CTCPSocket peer;
    add(peer, echo).connection()->bandwidth().setAllowance(1000);
    start();
    peers::send(peer, std::string(2500, 'x'));
    for (const int part : {1000, 1000, 500}) {
        char received[2500];
        int error = 0;
        settle();
        EXPECT_EQ(peer.read(CTCPSocket::WaitSome, received, sizeof received, error), part);
        host::shiftClocks(1s, 1s);
    }
}

TEST_F(SocketEventLoop, sleepsWhileThereIsNothingToDo) {
    start();
    const auto sleeps = [this] {
        rusage usage;
        onLoop([&] { getrusage(RUSAGE_THREAD, &usage); });
        return usage.ru_nvcsw;
    };
    const long before = sleeps();
    std::this_thread::sleep_for(1s);
    EXPECT_LT(sleeps() - before, 8);  // the test's own calls wake it, too
}

TEST_F(SocketEventLoop, isReachedFromOtherThreads) {
    EXPECT_FALSE(m_loop.isRunning());
    for (int run = 0; run < 2; ++run) {
        CTCPSocket peer;
        bool hasEnded = false;
        add(peer, echo).m_onEnd = [&] { hasEnded = true; };
        start();
        // Threads post while events of the loop do, too.
        std::atomic<int> calls = 0;
        std::function<void(int)> post = [&](int left) {
            ++calls;
            if (left > 0)
                m_loop.runnableContext().getQueue().enqueue([&, left] { post(left - 1); });
        };
        std::vector<std::thread> threads;
        for (int i = 0; i < 4; ++i)
            threads.emplace_back([&] {
                for (int event = 0; event < 1000; ++event)
                    m_loop.runnableContext().getQueue().enqueue([&] { post(2); });
            });
        for (std::thread& thread : threads)
            thread.join();
        while (calls < 12000)
            std::this_thread::yield();

        EXPECT_TRUE(m_loop.isRunning());
        m_loop.stop();
        EXPECT_TRUE(m_thread.wait());
        EXPECT_FALSE(m_loop.isRunning());
        EXPECT_TRUE(hasEnded);
    }
}

TEST(TCPStream, readsOnInsideATLSRecord) {
    const host::TestHost machine;
    const host::TestCertificates certificates(machine);
    certificates.make("server", "/CN=Server");
    peers::Server server([&](CTCPSocket& client) {
        const auto secure = peers::startTLS(client, peers::identity(certificates, "server"));
        peers::send(*secure, std::string(10'000, 'x'));
        peers::send(*secure, std::string(16'384, 'x'));
        peers::stall(*secure);
    });
    auto socket = std::make_unique<COpenSSLSocket>(COpenSSLSocket::Client);
    ASSERT_TRUE(socket->connect("localhost", server.port()));

    laspio::SocketEventLoop loop;
    size_t received = 0;
    auto connection =
        std::make_unique<Connection>(std::make_unique<laspio::TCPStream>(std::move(socket)));
    // There is room for the beginning of the second record only. The rest stays in the socket,
    // where the system has nothing more.
    connection->addProtocolHandler(std::make_unique<Handler>([&](Handler&, Stream& stream) {
        if (received > 0 || stream.readData().size() == laspio::ReadBuffer::capacity)
            received += take(stream).size();
        if (received == 26'384)
            loop.stop();
        return StepStatus::Running;
    }));
    loop.addConnection(std::move(connection));
    loop.run();
    EXPECT_EQ(received, 26'384u);
}

}  // namespace
