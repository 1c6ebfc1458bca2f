#include "host/socket_wait.h"

#include <gtest/gtest.h>
#include <sys/socket.h>

#include <cerrno>
#include <thread>

#include "host/socket_error.h"

using namespace std::chrono_literals;

namespace {

class SocketWait : public testing::Test {
protected:
    SocketWait() {
        int ends[2];
        socketpair(AF_UNIX, SOCK_STREAM, 0, ends);
        m_near = host::Descriptor(ends[0]);
        m_far = host::Descriptor(ends[1]);
        m_watched = {ends[0], true, false};
    }
    int wait(host::Wait limits, const host::WakeUp* wake = nullptr) {
        return host::waitForSockets({&m_watched, 1}, limits, wake);
    }

    host::Descriptor m_near, m_far;
    host::Watched m_watched;
};

TEST_F(SocketWait, endsWhenASocketIsReadyOrBroken) {
    EXPECT_EQ(wait({0ms}), 0);

    m_watched.write = true;
    EXPECT_EQ(wait({}), 1);
    EXPECT_TRUE(m_watched.writable && !m_watched.readable);

    m_far = host::Descriptor();
    EXPECT_EQ(wait({}), 1);
    EXPECT_TRUE(m_watched.writable && m_watched.readable);

    m_near = host::Descriptor();
    EXPECT_EQ(wait({}), -1);
    EXPECT_EQ(host::lastSocketError(), 10038);
}

TEST_F(SocketWait, endsWhenSomebodyWantsItTo) {
    const host::WakeUp wake;
    std::thread waker([&] { wake.signal(); });
    EXPECT_EQ(wait({}, &wake), 0);
    waker.join();
    EXPECT_EQ(wait({}, &wake), 0);  // until it is reset
    EXPECT_TRUE(wake.reset());
    EXPECT_FALSE(wake.reset());
    EXPECT_EQ(wait({0ms}, &wake), 0);

    host::AbortFlag abort = false;
    std::thread aborter([&] { abort = true; });
    EXPECT_EQ(wait({.abort = &abort}), 0);
    aborter.join();
}

TEST(SocketError, isNeverAnErrno) {
    const struct {
        int number, expected;
    } cases[] = {{0, 0},         {EAGAIN, 10035},      {EINPROGRESS, 10036},  {EBADF, 10038},
                 {EPIPE, 10054}, {ENETUNREACH, 10051}, {ECONNREFUSED, 10061}, {EIO, 10107}};
    for (const auto& test : cases)
        EXPECT_EQ(host::socketError(test.number), test.expected) << test.number;

    errno = ECONNREFUSED;
    host::keepSocketError();
    close(-1);
    EXPECT_EQ(host::lastSocketError(), 10061);
}

}  // namespace
