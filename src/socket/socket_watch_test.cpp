#include "socket/socket_watch.h"

#include <gtest/gtest.h>

#include "host/clock.h"
#include "host/socket_error.h"
#include "log/config.h"
#include "peers/server.h"

using namespace std::chrono_literals;
using host::SocketError;

namespace {

class SocketWatching : public testing::Test {
protected:
    SocketWatching() { EXPECT_TRUE(m_socket.connect("127.0.0.1", m_server.port())); }

    int readError() {
        char byte;
        int error;
        EXPECT_EQ(m_socket.read(CTCPSocket::WaitAll, &byte, 1, error), 0);
        return error;
    }

    peers::Server m_server{peers::stall};
    CTCPSocket m_socket;
};

TEST_F(SocketWatching, breaksTheConnectionWhenTimeIsOver) {
    const tavlo::Capture log(tavlo::Category::NONE);
    {
        SocketWatch watch({5min});
        host::shiftClocks(0s, 4min);
        watch.restart({30min});
        std::thread clock([] {
            host::shiftClocks(0s, 29min);
            std::this_thread::sleep_for(500ms);  // it has looked meanwhile
            EXPECT_FALSE(tavlo::Capture(tavlo::Category::NONE).contains("trip"));
            host::shiftClocks(0s, 2min);
        });
        EXPECT_EQ(readError(), SocketError::TimedOut);
        clock.join();
        EXPECT_TRUE(log.contains("trip called - shutting down socket"));
    }
    char byte;
    int error;
    EXPECT_EQ(m_socket.read(CTCPSocket::WaitAll, &byte, 1, error), -1);
}

TEST_F(SocketWatching, listensToAllFlags) {
    host::AbortFlag abort = false;
    const SocketWatch outer({-1ms, &abort});
    const SocketWatch inner({1h});
    std::thread aborter([&] {
        std::this_thread::sleep_for(50ms);
        abort = true;
    });
    EXPECT_EQ(readError(), SocketError::Interrupted);
    aborter.join();
}

TEST_F(SocketWatching, endsWritingAndTheHandshake) {
    const std::string large(64 << 20, 'x');
    int error;
    {
        const SocketWatch watch({100ms});
        EXPECT_LT(m_socket.writeString(large, error), int(large.size()));
        EXPECT_EQ(error, SocketError::TimedOut);
    }
    CTCPSSLClientSocket secure;
    EXPECT_THROW(secure.connect("127.0.0.1", m_server.port(), {100ms}), std::runtime_error);
}

}  // namespace
