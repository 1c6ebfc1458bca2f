/*
 * Runs the timeout against a local server and shifts the clocks instead of waiting, to show that a
 * new time replaces the old one, that 0 disarms, and that one object can serve several sockets in
 * turn.
 */
#include "socket/timeout_socket_thread.h"
#include "host/clock.h"

#include <gtest/gtest.h>

#include "log/config.h"
#include "peers/server.h"

using namespace std::chrono_literals;

namespace {

TEST(TimeoutSocketThread, endsAReadWhenTimeIsOver) {
    const tavlo::Capture log(tavlo::Category::NONE);
    peers::Server server(peers::stall);
    CTCPSocket socket;
    ASSERT_TRUE(socket.connect("127.0.0.1", server.port(), 0));

    CTimeoutSocketThread timeout;
    char byte;
    int error;
    timeout.setTimeout(socket.getHandle(), 300);
    timeout.setTimeout(socket.getHandle(), 1800);
    // 301 s is past the first time but not the second. Had 1800 not replaced 300, the next look
    // would shut the socket down.
    host::shiftClocks(0s, 301s);
    std::this_thread::sleep_for(1200ms);  // it has looked once
    EXPECT_EQ(socket.read(CTCPSocket::NoWait, &byte, 1, error), 0);

    // Together 301 + 1500 = 1801 s, just over the 1800.
    host::shiftClocks(0s, 1500s);
    EXPECT_EQ(socket.read(CTCPSocket::WaitAll, &byte, 1, error), -1);
    EXPECT_TRUE(log.contains("trip called - shutting down socket"));

    // It goes on with the next connection.
    CTCPSocket next;
    ASSERT_TRUE(next.connect("127.0.0.1", server.port(), 0));
    timeout.setTimeout(next.getHandle(), 300);
    timeout.setTimeout(next.getHandle(), 0);
    host::shiftClocks(0s, 301s);
    timeout.setTimeout(next.getHandle(), 300);
    host::shiftClocks(0s, 301s);
    EXPECT_EQ(next.read(CTCPSocket::WaitAll, &byte, 1, error), -1);
}

}  // namespace
