#include "net/connector.h"

#include <gtest/gtest.h>

#include "host/proxy/test_silent_dns.h"
#include "log/config.h"
#include "peers/server.h"

using namespace std::chrono_literals;
using namespace std::string_literals;

namespace net {
namespace {

constexpr uint16_t port = 0x1234;

class Socks : public testing::Test {
protected:
    // What the proxy hears while it gives the answer.
    std::unique_ptr<CTCPSocket> connect(const std::string& host, const std::string& answer,
                                        std::chrono::milliseconds timeout = 5s) {
        m_server.emplace([this, answer](CTCPSocket& client) {
            peers::send(client, answer);
            if (answer.size() < 8 && !answer.empty())
                return;
            m_heard = peers::readAll(client);
        });
        const ProxyServer proxy{ProxyServer::Socks4, {"127.0.0.1", m_server->port()}};
        return connectThroughSocks({proxy, {host, port}, nullptr}, {timeout, &m_abort}).socket;
    }
    std::string heard() {
        m_server.reset();
        return m_heard;
    }

    host::TestHost m_machine;
    const tavlo::Capture m_log{tavlo::Category::SOCK_PROXY};
    const host::AbortFlag m_abort = false;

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

    EXPECT_FALSE(connect(std::string(491, 'a'), granted));
}

// As inside a company, where only the proxy knows the internet's names.
TEST_F(Socks, leavesANameToTheProxyBeforeThatHangsUp) {
    const bool isSilent = host::whereDnsIsSilent(m_machine, [this] {
        const auto start = std::chrono::steady_clock::now();
        EXPECT_TRUE(connect("appliance.example", "\0\x5A......"s, 1s));
        EXPECT_LT(std::chrono::steady_clock::now() - start, 4s);
        EXPECT_EQ(heard(), "\4\1\x12\x34\0\0\0\1\0appliance.example\0"s);
    });
    if (!isSilent)
        GTEST_SKIP() << host::TestNetwork::reason;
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
        EXPECT_FALSE(connect("10.1.2.3", test.answer, 500ms)) << test.line;
        EXPECT_TRUE(m_log.contains(test.line)) << test.line;
    }
}

TEST(Direct, tellsTheSocketsError) {
    const host::TestHost machine;
    const Tunnel tunnel =
        connectDirectly({{ProxyServer::Direct, {}}, {"127.0.0.1", 1}, nullptr}, {5s});
    EXPECT_FALSE(tunnel.socket);
    EXPECT_EQ(tunnel.error, 10061);
}

}  // namespace
}  // namespace net
