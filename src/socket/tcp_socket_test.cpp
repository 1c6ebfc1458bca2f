#include "socket/tcp_socket.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mount.h>

#include <fstream>
#include <optional>

#include "config/testing.h"
#include "host/clock.h"
#include "host/socket_error.h"
#include "host/test_network.h"
#include "host/testing.h"
#include "log/config.h"
#include "peers/server.h"

using namespace std::chrono_literals;
using host::failureOf;
using host::SocketError;
using testing::AnyOf;
using testing::HasSubstr;
using testing::MatchesRegex;

namespace {

// A connection of a CTCPSocket with one that tests drive by hand.
class TCPSocket : public testing::Test {
protected:
    TCPSocket() {
        EXPECT_TRUE(m_socket.connect("localhost", m_listener.port()));
        m_peer.donateConnectedSocketHandle(m_listener.accept(), "localhost", 0, "", 0);
    }
    std::string readLine(int size) {
        char line[100];
        m_result = m_socket.readLine(line, size, m_error);
        return line;
    }

    peers::Listener m_listener;
    CTCPSocket m_socket, m_peer;
    int m_result = 0, m_error = 0;
};

TEST(TCPConnect, saysWhyItFailed) {
    CTCPSocket socket;
    EXPECT_EQ(failureOf([&] { socket.connect("nobody.invalid", 80, {1s}); }),
              "CTCPSocket::connect -- failed to lookup hostname in DNS -- nobody.invalid");
    EXPECT_THAT(socket.connectError(),
                AnyOf(SocketError::HostUnknown, SocketError::LookupUnavailable));

    const uint16_t closedPort = peers::Listener().port();
    EXPECT_FALSE(socket.connect("localhost", closedPort));
    EXPECT_EQ(ASocket::errorText(socket.connectError()), "Connection refused (10061)");
    EXPECT_EQ(ASocket::errorText(99999), "Unknown Error: 99999 (99999)");
}

// Nobody accepts, and the system's queue is full: it doesn't answer any more.
TEST(TCPConnect, endsInTime) {
    const peers::Listener listener;
    listen(listener.handle(), 0);
    CTCPSocket first, second;
    ASSERT_TRUE(first.connect("127.0.0.1", listener.port()));

    EXPECT_FALSE(second.connect("127.0.0.1", listener.port(), {300ms}));
    EXPECT_EQ(second.connectError(), SocketError::TimedOut);
    EXPECT_FALSE(second.isConnected());

    host::AbortFlag abort = false;
    std::thread aborter([&] { abort = true; });
    EXPECT_FALSE(second.connect("127.0.0.1", listener.port(), {-1ms, &abort}));
    aborter.join();
}

// A name that this thread finds in a hosts file of its own.
class TwoAddresses {
public:
    TwoAddresses(const host::TestHost& machine, const std::string& first,
                 const std::string& second) {
        const std::string file = machine.path() + "hosts";
        std::ofstream(file) << first << " twofold\n" << second << " twofold\n";
        isThere = unshare(CLONE_NEWNS) == 0 &&
                  mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
                  mount(file.c_str(), "/etc/hosts", nullptr, MS_BIND, nullptr) == 0;
    }
    ~TwoAddresses() {
        if (isThere)
            umount("/etc/hosts");
    }

    bool isThere;
};

TEST(TCPConnect, goesOnWhileAnAddressIsSilent) {
    const host::TestHost machine;
    const host::TestNetwork network;
    const TwoAddresses name(machine, "fd00::6", "127.0.0.1");  // nobody has the first one
    if (!network || !name.isThere)
        GTEST_SKIP() << network.reason;
    network.ip("address add fd00::5/64 dev eth0 nodad");
    const TestSite site{{"IPV6", "1"}};
    std::optional<peers::Listener> listener(std::in_place);
    CTCPSocket socket;
    const auto start = std::chrono::steady_clock::now();
    EXPECT_TRUE(socket.connect("twofold", listener->port()));
    EXPECT_LT(std::chrono::steady_clock::now() - start, 2s);  // the system gives up after three
    EXPECT_EQ(socket.getPeerAddress(), "127.0.0.1");

    // Now it is only slow, and nobody listens at the other one.
    network.atNeighbour([&] { listener.emplace(net::Bytes(16)); });
    std::thread neighbour([&] {
        std::this_thread::sleep_for(600ms);
        network.atNeighbour([&] { network.ip("address add fd00::6/64 dev eth0 nodad"); });
    });
    CTCPSocket patient;
    EXPECT_TRUE(patient.connect("twofold", listener->port()));
    EXPECT_EQ(patient.getPeerAddress(), "fd00::6");
    neighbour.join();
}

TEST(TCPConnection, knowsThatItsAddressHasGone) {
    const host::TestNetwork network;
    if (!network)
        GTEST_SKIP() << network.reason;
    const TestSite site{{"IPV6", "1"}};
    const std::pair<std::string, const char*> cases[] = {
        {"10.0.0.5/24 dev eth0", "10.0.0.5"},
        {"fe80::5/64 dev eth0 nodad", "fe80::5%eth0"},
    };
    for (const auto& [address, host] : cases) {
        network.ip("address add " + address);
        const peers::Listener listener(net::Bytes(16));
        CTCPSocket socket;
        ASSERT_TRUE(socket.connect(host, listener.port()));
        EXPECT_FALSE(socket.hasLostItsAddress());
        network.ip("address del " + address);
        EXPECT_TRUE(socket.hasLostItsAddress());
    }
}

// The first address takes connections and says nothing, as half of a broken machine does.
TEST(TCPConnect, passesAnAddressThatFailsAboveIt) {
    const host::TestHost machine;
    const TwoAddresses name(machine, "127.0.0.2", "127.0.0.1");
    if (!name.isThere)
        GTEST_SKIP() << "needs the right to mount";
    const peers::Listener listener({0, 0, 0, 0});
    const auto connectedTo = [&] {
        CTCPSocket socket;
        socket.connect("twofold", listener.port());
        return socket.getPeerAddress();
    };
    const auto fail = [&](const host::Wait& wait) {
        COpenSSLSocket socket(COpenSSLSocket::Client);
        EXPECT_THROW(socket.connect("twofold", listener.port(), wait), std::runtime_error);
    };
    const std::string first = connectedTo();

    host::AbortFlag abort = false;
    std::thread aborter([&] {
        const host::Descriptor before(int(listener.accept())), now(int(listener.accept()));
        abort = true;
    });
    fail({-1ms, &abort});
    aborter.join();
    EXPECT_EQ(connectedTo(), first);

    fail({200ms});
    const std::string second = connectedTo();
    EXPECT_NE(second, first);
    fail({200ms});
    EXPECT_EQ(connectedTo(), first);
    fail({200ms});
    EXPECT_EQ(connectedTo(), second);
    host::shiftClocks(0s, 25h);
    EXPECT_EQ(connectedTo(), first);
    host::shiftClocks(0s, -25h);
}

TEST(TCPConnect, canBeLeftPending) {
    const peers::Listener listener;
    CTCPSocket socket;
    EXPECT_FALSE(socket.connect("127.0.0.1", listener.port(), {0ms}));
    host::Watched watched{int(socket.getHandle(true)), false, true};
    ASSERT_EQ(host::waitForSockets({&watched, 1}, {10s}), 1);
    socket.donateConnectedSocketHandle(socket.getHandle(), "127.0.0.1", listener.port(), "", 0);
    EXPECT_EQ(socket.getPeerPort(), listener.port());
}

TEST_F(TCPSocket, knowsItsEnds) {
    EXPECT_EQ(m_socket.getRemoteHost(), "localhost");
    EXPECT_EQ(m_socket.getTargetHost(), "localhost");
    EXPECT_EQ(m_socket.getTargetPort(), m_listener.port());
    EXPECT_EQ(m_socket.getTargetAddress(), "127.0.0.1");
    EXPECT_EQ(m_socket.getLocalAddress(), "127.0.0.1");

    m_socket.setTargetHost("appliance.example", 443);
    EXPECT_EQ(m_socket.getTargetHost(), "appliance.example");
    EXPECT_EQ(m_socket.getTargetPort(), 443);
    EXPECT_EQ(m_socket.getTargetAddress(), "");
    m_socket.setTargetHost("", 443);
    EXPECT_EQ(m_socket.getTargetPort(), m_listener.port());

    EXPECT_THAT(failureOf([&] { m_socket.connect("localhost", 1); }),
                HasSubstr("CTCPSocket::connect -- already connected"));
    const tavlo::Capture log(tavlo::Category::SOCK, tavlo::Level::DBG1);
    m_socket.close();
    EXPECT_THAT(log.texts(),
                testing::Contains(MatchesRegex("SOCKET EVENT -- 0x[0-9a-f]+ -- [0-9]+ -- "
                                               "localhost:[0-9]+ -- close")));
    EXPECT_EQ(m_socket.getTargetHost() + m_socket.getPeerAddress(), "");
    EXPECT_EQ(failureOf([&] { m_socket.write(CTCPSocket::NoWait, "", 0, m_error); }),
              "CTCPSocket::write -- not connected");
    EXPECT_EQ(failureOf([&] { m_socket.getHandle(true); }),
              "ASocket::getHandle -- socket handle is not valid");
}

TEST_F(TCPSocket, readsAndWritesInThreeWays) {
    char buffer[8];
    EXPECT_EQ(m_socket.read(CTCPSocket::NoWait, buffer, 8, m_error), 0);
    EXPECT_EQ(m_error, 0);
    peers::send(m_peer, "abc");
    EXPECT_EQ(m_socket.read(CTCPSocket::WaitSome, buffer, 8, m_error), 3);

    std::thread writer([&] {
        peers::send(m_peer, "1234");
        peers::send(m_peer, "5678");
    });
    EXPECT_EQ(m_socket.read(CTCPSocket::WaitAll, buffer, 8, m_error), 8);
    EXPECT_EQ(std::string(buffer, 8), "12345678");
    writer.join();

    // More than the system buffers: what was not sent is for the next call.
    const std::string large(64 << 20, 'x');
    const int size = int(large.size());
    const int sent = m_socket.write(CTCPSocket::NoWait, large.data(), size, m_error);
    EXPECT_GT(sent, 0);
    EXPECT_LT(sent, size);
    while (m_socket.write(CTCPSocket::NoWait, large.data(), size, m_error) > 0)
        ;
    EXPECT_EQ(m_error, 0);
}

TEST_F(TCPSocket, noticesThatThePeerHasGone) {
    char buffer[8];
    peers::send(m_peer, "abc");
    m_peer.close();
    EXPECT_EQ(m_socket.read(CTCPSocket::WaitAll, buffer, 8, m_error), 3);
    EXPECT_EQ(m_socket.read(CTCPSocket::NoWait, buffer, 8, m_error), -1);
    EXPECT_EQ(m_error, 0);

    m_socket.write(CTCPSocket::WaitAll, "x", 1, m_error);  // is answered with a reset
    while (m_socket.write(CTCPSocket::WaitAll, "x", 1, m_error) == 1)
        ;
    EXPECT_EQ(m_error, SocketError::ConnectionReset);
    EXPECT_EQ(m_socket.write(CTCPSocket::WaitAll, "x", 1, m_error), -1);
}

TEST_F(TCPSocket, readsALineAndNothingBehindIt) {
    peers::send(m_peer, "abc\r\n\nabcdef\nrest");
    EXPECT_EQ(readLine(100), "abc");
    EXPECT_EQ(m_result, 3);
    EXPECT_EQ(readLine(100), "");
    EXPECT_EQ(m_result, 0);

    EXPECT_EQ(readLine(4), "abc");
    EXPECT_EQ(m_result, 3);
    EXPECT_EQ(m_error, -1);
    EXPECT_EQ(readLine(100), "def");
    EXPECT_EQ(m_error, 0);

    peers::send(m_peer, "\r");
    m_peer.close();
    EXPECT_EQ(readLine(100), "rest");
    EXPECT_EQ(m_result, -1);
}

TEST_F(TCPSocket, exchangesMessages) {
    char wire[13];
    ASSERT_TRUE(m_socket.writeMsg("hello", m_error));
    EXPECT_EQ(m_peer.read(CTCPSocket::WaitAll, wire, sizeof wire, m_error), 13);
    EXPECT_EQ(std::string(wire, sizeof wire), std::string("msg:\5\0\0\0hello", 13));

    const struct {
        std::string bytes;
        bool isRead;
        int error;
        std::string text;
    } cases[] = {
        {std::string("msg:\5\0\0\0hello", 13), true, 0, "hello"},
        {std::string("msg:\0\0\0\0", 8), true, 0, ""},
        {std::string("msg:\x0A\0\0\0", 8), false, -1, "old"},
        {std::string("msg:\xFF\xFF\xFF\xFF", 8), false, -1, "old"},
        {std::string("GET / HT", 8), false, -2, "old"},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.bytes);
        std::string message = "old";
        peers::send(m_peer, test.bytes);
        EXPECT_EQ(m_socket.readMsg(message, 10, m_error), test.isRead);
        EXPECT_EQ(m_error, test.error);
        EXPECT_EQ(message, test.text);
    }
}

// Unread data would make the system reset the connection, and the peer lose our last words.
TEST_F(TCPSocket, endsItsHalfWithoutLosingWhatItSent) {
    peers::send(m_peer, std::string(10000, 'x'));
    m_socket.setSocketOption(CTCPSocket::NoDelay, true);
    peers::send(m_socket, "bye");
    m_socket.shutdown(SHUT_RDWR);
    m_socket.close();
    EXPECT_EQ(peers::readAll(m_peer), "bye");
}

}  // namespace
