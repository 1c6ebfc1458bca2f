/*
 * Runs ApplianceConnectJob against a server on localhost and checks its result, its explanation
 * and the socket it leaves. A test starts a peers::Server, mostly with a handler from answering(),
 * gets a job with a direct route from make(), and calls Connect(); the handler records the
 * request's head in m_request. The certificates are made anew for each test: a root that the site
 * trusts and a server certificate signed by it.
 */
#include "net/appliance_connect_job.h"
#include "host/clock.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <optional>

#include "config/testing.h"
#include "log/config.h"
#include "peers/server.h"

using Job = ApplianceConnectJob;
using namespace std::chrono_literals;

namespace {

class Appliance : public testing::Test {
protected:
    Appliance() {
        m_certificates.make("root", "/CN=Root", {"basicConstraints=critical,CA:TRUE"});
        m_certificates.make("server", "/CN=Server", {"subjectAltName=DNS:localhost"}, "root");
        m_site.trust({m_certificates.der("root")});
    }

    // Serves each request with the answer, in which "ECHO" is the request's own.
    peers::Server::Serve answering(std::string answer, const std::string& identity = "server") {
        // Copies the answer and the identity, as the handler runs after answering() has returned.
        return [=, this](CTCPSocket& client) {
            const auto secure = peers::startTLS(client, peers::identity(m_certificates, identity));
            m_request = peers::readHead(*secure);
            const size_t id = m_request.find("X-Request-Id: ");
            std::string text = answer;
            // 14 is the length of "X-Request-Id: ". With "X-Request-Id: 4711" at 0 the newline is
            // at 18, and 18 - 0 - 14 gives the 4 characters to copy.
            if (const size_t at = text.find("ECHO"); at != text.npos && id != m_request.npos)
                text.replace(at, 4, m_request, id + 14, m_request.find('\n', id) - id - 14);
            peers::send(*secure, text);
            // Keeps the connection open, so a job that waits for more meets silence and not the
            // connection's end.
            peers::stall(*secure);
        };
    }

    Job make(const peers::Server& server, Job::Purpose purpose) const {
        return {{{net::ProxyServer::Direct, {}}, {"localhost", server.port()}, nullptr},
                {purpose, true, "greeting"}};
    }

    host::TestHost m_machine;
    host::TestCertificates m_certificates{m_machine};
    TestSite m_site{{"COMPANY", "acme"}};
    std::string m_request;
    const host::AbortFlag m_abort = false;
};

TEST_F(Appliance, leavesTheNextProtocolsFirstByteToTheCaller) {
    // "thin" is sent together with the head, so the job could easily read too far and swallow it.
    peers::Server server(answering("HTTP/1.1 101 Switching Protocols\r\n\r\nthin"));
    Job job = make(server, Job::Upgrade);
    ASSERT_EQ(job.Connect({5s, &m_abort}), net::Connected);
    EXPECT_EQ(m_request,
              "GET /ns HTTP/1.1\nConnection: upgrade\nhost: localhost\nUpgrade: greeting\n"
              "X-Ns-Company: acme\n");

    const auto socket = job.takeSocket();
    char bytes[4];
    int error;
    ASSERT_EQ(socket->read(CTCPSocket::WaitAll, bytes, sizeof bytes, error), 4);
    EXPECT_EQ(std::string_view(bytes, 4), "thin");
}

TEST_F(Appliance, judgesTheAnswer) {
    // The 302 fails though it echoes the id, and the answer that is just an empty line has no
    // status at all. The id must be found under a name in other letter case, too.
    const struct {
        Job::Purpose purpose;
        const char* answer;
        int result;
    } cases[] = {
        {Job::Upgrade, "HTTP/1.1 200 OK\r\n\r\n", net::HandshakeFailed},
        {Job::Upgrade, "HTTP/1.1 429 Slow down\r\n\r\n", net::SlowDown},
        {Job::Upgrade, "HTTP/1.1 503 Busy\r\n\r\n", net::SlowDown},
        {Job::Upgrade, "\r\n", net::HandshakeFailed},
        {Job::Ping, "HTTP/1.1 204 Fine\r\nx-request-ID: ECHO\r\n\r\n", net::Connected},
        {Job::Ping, "HTTP/1.1 204 Fine\r\nX-Request-Id: other\r\n\r\n", net::PingFailed},
        {Job::Ping, "HTTP/1.1 204 Fine\r\n\r\n", net::PingFailed},
        {Job::Ping, "HTTP/1.1 302 Elsewhere\r\nX-Request-Id: ECHO\r\n\r\n", net::PingFailed},
        {Job::Ping, "HTTP/1.1 500 Broken\r\n\r\n", net::SlowDown},
        {Job::Ping, "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n", net::PingFailed},
    };
    for (const auto& test : cases) {
        peers::Server server(answering(test.answer));
        Job job = make(server, test.purpose);
        EXPECT_EQ(job.Connect({5s, &m_abort}), test.result) << test.answer;
        // Even a successful ping leaves no socket.
        EXPECT_FALSE(job.takeSocket());
    }
}

// An office may inspect what passes its gateway, and let its machines trust that.
TEST_F(Appliance, tellsWhoseCertificateItWasUnlessTheSiteKnows) {
    m_certificates.make("office", "/O=Acme/CN=Inspection", {"basicConstraints=critical,CA:TRUE"});
    m_certificates.make("gateway", "/CN=Server", {"subjectAltName=DNS:localhost"}, "office");
    // The machine trusts the office's root, the site doesn't: such a certificate is accepted, but
    // its issuer is told.
    m_machine.system("/etc/ssl/certs/ca-certificates.crt",
                     host::contentOf(m_certificates.pem("office")));
    const std::string wrong =
        ": it answers 404, so it isn't the appliance or doesn't know the company";
    // All three rows get as far as the 404, so each certificate is accepted. The last one gives
    // the site the server's own certificate to trust.
    const struct {
        const char *trusted, *identity, *end;
    } cases[] = {
        {"root", "gateway", " (issuer: O=Acme, CN=Inspection)"},
        {"root", "server", ""},
        {"server", "server", ""},
    };
    for (const auto& test : cases) {
        m_site.trust({m_certificates.der(test.trusted)});
        peers::Server server(answering("HTTP/1.1 404 Not Found\r\n\r\n", test.identity));
        Job job = make(server, Job::Upgrade);
        EXPECT_EQ(job.Connect({5s, &m_abort}), net::HandshakeFailed);
        EXPECT_THAT(job.trouble().reason, testing::EndsWith(wrong + test.end));
    }
}

TEST_F(Appliance, givesUpWhenNoAnswerComes) {
    // Nothing at all, and a head that lacks the empty line at its end.
    for (const char* beginning : {"", "HTTP/1.1 101 Switching Protocols\r\n"}) {
        peers::Server server(answering(beginning));
        Job job = make(server, Job::Upgrade);
        // Lets ask() begin its 30 seconds, then moves the clocks by 31, so the test needn't wait
        // that long.
        std::thread clock([&] {
            std::this_thread::sleep_for(500ms);
            host::shiftClocks(0s, 31s);
        });
        EXPECT_EQ(job.Connect({1min, &m_abort}), net::HandshakeFailed);
        clock.join();
    }
}

TEST_F(Appliance, saysNothingToSomebodyElse) {
    // Signed by the trusted root, so the name is all that is wrong.
    m_certificates.make("other", "/CN=Other", {"subjectAltName=DNS:other.example"}, "root");
    {
        peers::Server server(answering("HTTP/1.1 101 Switching Protocols\r\n\r\n", "other"));
        EXPECT_EQ(make(server, Job::Upgrade).Connect({5s, &m_abort}), net::NotVerified);
    }
    EXPECT_EQ(m_request, "");
}

TEST_F(Appliance, endsWhenTheTLSHandshakeDoesNot) {
    const host::AbortFlag cancelled = true;
    peers::Server server(peers::stall);
    Job job = make(server, Job::Plain);
    // The TCP connection succeeds, and the 300 ms run out in the handshake.
    EXPECT_EQ(job.Connect({300ms, &m_abort}), net::TLSFailed);
    EXPECT_THAT(job.trouble().reason, testing::EndsWith("but doesn't answer"));
    // The flag is set from the start, so the job ends in openTunnel() and TLS doesn't begin.
    EXPECT_EQ(make(server, Job::Plain).Connect({1min, &cancelled}), net::Cancelled);
}

}  // namespace
