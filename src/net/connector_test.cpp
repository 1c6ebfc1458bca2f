#include "net/connector.h"

#include <gtest/gtest.h>

#include "host/testing.h"
#include "log/config.h"
#include "peers/server.h"

using namespace std::string_literals;

namespace {

constexpr uint16_t port = 0x1234;

class Socks : public testing::Test {
protected:
    // What the proxy hears while it gives the answer.
    std::unique_ptr<CTCPSocket> connect(const std::string& host, const std::string& answer,
                                        int timeoutMs = 5000) {
        m_server.emplace([this, answer](CTCPSocket& client) {
            peers::send(client, answer);
            if (answer.size() < 8 && !answer.empty())
                return;
            m_heard = peers::readAll(client);
        });
        return m_proxy.connect({host, port}, {"127.0.0.1", m_server->port()}, timeoutMs, m_abort);
    }
    std::string heard() {
        m_server.reset();
        return m_heard;
    }

    host::TestHost m_machine;
    const tavlo::Capture m_log{tavlo::Category::SOCK_PROXY};
    CProxySOCKS m_proxy;
    AbortFlag m_abort = false;

private:
    std::string m_heard;
    std::optional<peers::Server> m_server;
};

TEST_F(Socks, asksForAnAddressOrAName) {
    const std::string granted = "\0\x5A......"s;
    auto socket = connect("10.1.2.3", granted);
    ASSERT_TRUE(socket);
    EXPECT_EQ(socket->getTargetHost(), "10.1.2.3");
    EXPECT_EQ(socket->getTargetPort(), port);
    socket.reset();
    EXPECT_EQ(heard(), "\4\1\x12\x34\x0A\1\2\3\0"s);

    socket = connect("appliance.invalid", granted);
    ASSERT_TRUE(socket);
    EXPECT_EQ(socket->getTargetHost(), "appliance.invalid");
    socket.reset();
    EXPECT_EQ(heard(), "\4\1\x12\x34\0\0\0\1\0appliance.invalid\0"s);

    EXPECT_FALSE(m_proxy.connect({std::string(491, 'a'), port}, {"127.0.0.1", 1}, 0, m_abort));
}

TEST_F(Socks, fails) {
    const struct {
        std::string answer;
        const char* line;
    } cases[] = {
        {"\0\x5B......"s, "SOCKS: rejected 91"},
        {"\4\x5A......", "SOCKS: Unknown version 4"},
        {"\0\x5A..."s, "SOCKS: error reading response "},
        {"", "SOCKS: error reading response "},  // for ever silent
    };
    for (const auto& test : cases) {
        EXPECT_FALSE(connect("10.1.2.3", test.answer, 500)) << test.line;
        EXPECT_TRUE(m_log.contains(test.line)) << test.line;
    }
}

TEST(Direct, tellsTheSocketsError) {
    const host::TestHost machine;
    CProxyDirect direct;
    const AbortFlag abort = false;
    EXPECT_FALSE(direct.connect({"127.0.0.1", 1}, {}, 5000, abort));
    EXPECT_EQ(direct.lastError(), 10061);
}

}  // namespace
