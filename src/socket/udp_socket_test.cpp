/*
 * Exchanges datagrams between sockets on this machine and checks counts, error texts and the log
 * output. Receivers are bound to port 0, so that the system picks a free one, and portOf() then
 * finds out which; the senders need it, so the receiver always comes first.
 */
#include "socket/udp_socket.h"

#include <gtest/gtest.h>
#include <sys/socket.h>

#include "log/testing.h"
#include "socket/udp_log_outlet.h"

namespace {

// Asks the system, because the socket was only told 0.
uint16_t portOf(const ASocket& socket) {
    net::SocketAddress address;
    getsockname(int(socket.getHandle()), address.get(), &address.size);
    return address.port();
}

// Reads one datagram of at most 1000 bytes and expects it from this machine. With `peek` it stays
// for the next call.
std::string receive(CUDPSocket& socket, bool peek = false) {
    char buffer[1000];
    std::string address;
    uint16_t port = 0;
    const int size = socket.readUDP(buffer, sizeof buffer, address, port, {}, peek);
    EXPECT_EQ(address, "127.0.0.1");
    EXPECT_NE(port, 0);
    return std::string(buffer, size_t(size));
}

// Compares the whole message, and an end without an exception is a failure too.
void expectError(const std::string& text, const std::function<void()>& call) {
    try {
        call();
        ADD_FAILURE() << text;
    } catch (const std::runtime_error& error) {
        EXPECT_EQ(error.what(), text);
    }
}

TEST(UDPSocket, exchangesDatagrams) {
    CUDPSocket receiver(0, "127.0.0.1"), sender(0);
    const uint16_t port = portOf(receiver);
    std::string nobody;
    uint16_t from;
    char byte;
    // With no time to wait and nothing sent, the result is 0 and not an error.
    EXPECT_EQ(receiver.readUDP(&byte, 1, nobody, from, {std::chrono::milliseconds(0)}), 0);

    EXPECT_EQ(sender.writeUDP("localhost", port, "one", CUDPSocket::Blocking), 3);
    EXPECT_EQ(CUDPSocket::sendUDP("localhost", port, "two", CUDPSocket::Broadcast), 3);
    EXPECT_EQ(receive(receiver, true), "one");
    EXPECT_EQ(receive(receiver), "one");
    EXPECT_EQ(receive(receiver), "two");

    // The address has the port already, so the 0 in the next line leaves it alone.
    const net::SocketAddress address({127, 0, 0, 1}, port);
    EXPECT_EQ(CUDPSocket::sendUDP(sender.getHandle(), address, 0, "three", 0), 5);
    EXPECT_EQ(receive(receiver), "three");
    // A datagram over IPv4 holds at most 65507 bytes, so 70000 can't leave.
    EXPECT_EQ(CUDPSocket::sendUDP("127.0.0.1", port, std::string(70000, 'x'), 0, false), -1);
    // "one" counts twice, for the peek and the read: 3 + 3 + 3 + 5.
    EXPECT_EQ(receiver.bytesRead(), 14u);
    // Only writeUDP() counts. "three" went out through the bare handle.
    EXPECT_EQ(sender.bytesWritten(), 3u);
}

TEST(UDPSocket, saysWhatFailed) {
    const CUDPSocket taken(0, "127.0.0.1");
    expectError("CUDPSocket::CUDPSocket -- error creating listen address",
                [] { CUDPSocket(0, "localhost"); });
    expectError("CUDPSocket::CUDPSocket -- error creating listen address",
                [] { CUDPSocket(0, "host"); });
    // The text is the system's, the number that of Winsock.
    expectError("CUDPSocket::CUDPSocket -- error binding to port -- Address already in use (10048)",
                [&] { CUDPSocket(portOf(taken), "127.0.0.1"); });
    expectError("CUDPSocket::sendUDP -- failed to lookup hostname in DNS -- nobody.invalid",
                [] { CUDPSocket::sendUDP("nobody.invalid", 1, "x", 0); });
    expectError("CUDPSocket::sendUDP -- error writing -- Message too long (10040)",
                [] { CUDPSocket::sendUDP("127.0.0.1", 1, std::string(70000, 'x'), 0); });
}

TEST(UDPLogOutlet, getsLines) {
    CUDPSocket receiver(0, "127.0.0.1");
    registerUDPLogOutlet();
    const tavlo::TestLog log;
    // Without prefix and announcements the datagram holds the message alone.
    log.configure("[tavlo/udp]\noutput=udp:127.0.0.1:" + std::to_string(portOf(receiver)) +
                  "\ninclude_prefix=0\nannouncements=0\ncategory.UTIL=Info\n");
    LOG(UTIL, INFO) << "hello";
    EXPECT_EQ(receive(receiver), "hello");
}

}  // namespace
