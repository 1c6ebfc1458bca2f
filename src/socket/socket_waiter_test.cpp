#include "socket/socket_waiter.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <deque>
#include <set>
#include <thread>

#include "peers/server.h"

namespace {

constexpr host::Wait halfAnHour{std::chrono::minutes(30)}, onlyLook{std::chrono::milliseconds(0)};

class PendingSocket : public CTCPSocket {
public:
    bool hasPendingData() const override { return true; }
};

class SocketWaiter : public testing::Test {
protected:
    void connect(CTCPSocket& socket) {
        ASSERT_TRUE(socket.connect("127.0.0.1", m_listener.port()));
        m_peers.emplace_back().donateConnectedSocketHandle(m_listener.accept(), "", 0, "", 0);
    }
    std::set<ASocket*> readySockets() {
        std::set<ASocket*> sockets;
        while (m_result.next())
            sockets.insert(m_result.socket());
        return sockets;
    }

    peers::Listener m_listener;
    std::deque<CTCPSocket> m_peers;
    CMassSocketWaiter m_waiter;
    CMassSocketWaiter::Result m_result;
};

TEST_F(SocketWaiter, waitsForThousandsOfSockets) {
    rlimit files;
    getrlimit(RLIMIT_NOFILE, &files);
    files.rlim_cur = files.rlim_max;
    setrlimit(RLIMIT_NOFILE, &files);

    std::deque<CTCPSocket> sockets(2000);
    for (CTCPSocket& socket : sockets) {
        connect(socket);
        m_waiter.addRead(&socket);
        m_waiter.setContext(&socket, &m_peers.back());
    }
    ASSERT_GT(sockets.back().getHandle(), 1024u);
    EXPECT_FALSE(m_waiter.wait(m_result, onlyLook));

    peers::send(m_peers[3], "x");
    peers::send(m_peers[1999], "x");
    ASSERT_TRUE(m_waiter.wait(m_result, halfAnHour));
    const CMassSocketWaiter::Result ready = m_result;
    EXPECT_EQ(readySockets(), (std::set<ASocket*>{&sockets[3], &sockets[1999]}));
    m_result = ready;
    while (m_result.next()) {
        EXPECT_TRUE(m_result.isReadable());
        EXPECT_EQ(m_result.context(), &m_peers[m_result.socket() == &sockets[3] ? 3 : 1999]);
    }
}

TEST_F(SocketWaiter, leavesOutWhatWasRemovedMeanwhile) {
    CTCPSocket kept, removed, replaced;
    for (CTCPSocket* socket : {&kept, &removed, &replaced}) {
        connect(*socket);
        m_waiter.addRead(socket);
        m_waiter.addWrite(socket);
    }
    ASSERT_TRUE(m_waiter.wait(m_result));
    m_waiter.remove(&removed);
    m_waiter.remove(&replaced);
    m_waiter.addWrite(&replaced);
    EXPECT_EQ(readySockets(), std::set<ASocket*>{&kept});

    m_waiter.removeWrite(&replaced);
    EXPECT_EQ(m_waiter.getEvents(&replaced), 0);
    m_waiter.removeWrite(&kept);
    EXPECT_EQ(m_waiter.getEvents(&kept), CMassSocketWaiter::Read);
    EXPECT_FALSE(m_waiter.wait(m_result, onlyLook));
}

TEST_F(SocketWaiter, isInterrupted) {
    m_waiter.interrupt();
    EXPECT_FALSE(m_waiter.wait(m_result, halfAnHour));

    std::thread interrupter([&] { m_waiter.interrupt(); });
    EXPECT_FALSE(m_waiter.wait(m_result, halfAnHour));
    interrupter.join();
    EXPECT_FALSE(m_waiter.wait(m_result, onlyLook));
}

TEST_F(SocketWaiter, doesNotSleepOverPendingData) {
    PendingSocket socket;
    connect(socket);
    m_waiter.addRead(&socket);
    ASSERT_TRUE(m_waiter.wait(m_result, halfAnHour));
    ASSERT_TRUE(m_result.next());
    EXPECT_TRUE(m_result.isReadable());
}

}  // namespace
