/*
 * Connects client sockets to servers run by the tests themselves and checks what the client makes
 * of the certificate, and how it fails, reads and writes. A test first makes certificates, then
 * says whom the site or the machine trusts, and then connects; trust and settings stay in force
 * until the test changes them, so the order of its steps matters. Most servers do their handshake
 * through secure(), and statusOf() turns one connection into the number that the verification
 * tests compare. Lists of revoked certificates come from further servers, which must run before
 * the certificates are made, since these contain their ports.
 */
#include "socket/tls_socket.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>
#include <future>

#include "config/testing.h"
#include "host/socket_error.h"
#include "log/config.h"
#include "peers/server.h"
#include "socket/peer_certificate.h"
#include "socket/socket_waiter.h"
#include "socket/socket_watch.h"

using testing::AllOf;
using testing::HasSubstr;
using testing::StartsWith;

namespace {

// A machine that trusts nobody, and a server "localhost" with a certificate of the authority
// "root".
class TLSSocket : public testing::Test {
protected:
    TLSSocket() {
        m_certificates.make("root", "/CN=Root", {"basicConstraints=critical,CA:TRUE"});
        m_certificates.make("server", "/CN=Server", {"subjectAltName=DNS:localhost"}, "root");
    }

    // Replaces the site's whole list: after trustInSite("alone") the certificates of "root" are
    // refused again.
    void trustInSite(const std::string& name) { m_site.trust({m_certificates.der(name)}); }
    void trustOnMachine(const std::string& name) {
        m_machine.system("/etc/ssl/certs/ca-certificates.crt",
                         host::contentOf(m_certificates.pem(name)));
    }
    // A server that starts TLS and then does what the test wants.
    peers::Server::Serve secure(peers::Server::Serve serve, const std::string& name = "server") {
        // The settings are read here, once, so the certificate must exist before secure() is
        // called. Everything is captured by value because the function outlives this call. What
        // startTLS() returns lives until serve() is done with it.
        return [=, settings = peers::identity(m_certificates, name)](CTCPSocket& client) {
            serve(*peers::startTLS(client, settings));
        };
    }
    // Gives the status after one connection of a new socket. The tests expect 0 for a verified
    // server, 1 for an expired authority, 2 for another name, 3 where trust or a needed revocation
    // list is missing, and 4 for a revoked certificate.
    int statusOf(const std::string& host, const std::string& certificate = "server") {
        peers::Server server(secure(peers::stall, certificate));
        CTCPSSLClientSocket socket;
        EXPECT_EQ(socket.verifyStatus(), -1);
        // A refused certificate doesn't make connect() fail or throw; whoever connects has to ask
        // isVerified() afterwards.
        EXPECT_TRUE(socket.connect(host, server.port()));
        EXPECT_EQ(socket.isVerified(), socket.verifyStatus() == 0);
        return socket.verifyStatus();
    }

    // Declared before the certificates, whose initializer takes it.
    host::TestHost m_machine;
    host::TestCertificates m_certificates{m_machine};
    TestSite m_site;
};

TEST_F(TLSSocket, verifiesTheServer) {
    // Signed by itself, so only trust in this very certificate helps; it names the address too,
    // unlike "server".
    m_certificates.make("alone", "/CN=Alone", {"subjectAltName=DNS:localhost,IP:127.0.0.1"});
    EXPECT_EQ(statusOf("localhost"), 3);
    EXPECT_EQ(statusOf("localhost", "alone"), 3);

    trustInSite("root");
    EXPECT_EQ(statusOf("localhost"), 0);
    EXPECT_EQ(statusOf("127.0.0.1"), 2);
    trustInSite("alone");
    EXPECT_EQ(statusOf("localhost", "alone"), 0);
    EXPECT_EQ(statusOf("127.0.0.1", "alone"), 0);
    EXPECT_EQ(statusOf("localhost"), 3);

    // With the site's list empty, only the machine's authorities are left to vouch for the server.
    m_site.trust({});
    trustOnMachine("root");
    EXPECT_EQ(statusOf("localhost"), 0);
    EXPECT_NE(statusOf("127.0.0.1"), 0);
    // For an authority of the machine, strictness turns a missing list into a refusal, with the
    // same 3 as an unknown issuer.
    m_site.set("VERIFY_STRICT", "1");  // there is no revocation list
    EXPECT_EQ(statusOf("localhost"), 3);
}

TEST_F(TLSSocket, saysWhyItRefusesACertificate) {
    const std::vector<std::string> authority = {"basicConstraints=critical,CA:TRUE"},
                                   localhost = {"subjectAltName=DNS:localhost"};
    // Two chains that "root" has no part in: "stranger" signs "middle", which signs "renewed", and
    // "inspection" signs "inspected".
    m_certificates.make("stranger", "/CN=Stranger", authority);
    m_certificates.make("middle", "/O=Acme/CN=Middle", authority, "stranger");
    m_certificates.make("renewed", "/CN=Server", localhost, "middle");
    m_certificates.make("alone", "/CN=Alone", localhost);
    // As where a proxy looks into what it passes on.
    m_certificates.make("inspection", "/O=Acme/CN=Inspection", authority);
    m_certificates.make("inspected", "/CN=Server", localhost, "inspection");
    // Connects once and returns the reason for the refusal, empty if there is none. With an issuer
    // given, the server sends that certificate as well, whether or not it is the right one.
    const auto refusalOf = [&](const std::string& host, const std::string& certificate,
                               const std::string& issuer = {}) {
        TLSSettings settings = peers::identity(m_certificates, certificate);
        if (!issuer.empty()) {
            settings.chainFile = m_certificates.pem("chain");
            // The server's own certificate comes first in the file, as TLS wants it, then the
            // issuer's.
            std::ofstream(settings.chainFile) << host::contentOf(m_certificates.pem(certificate))
                                              << host::contentOf(m_certificates.pem(issuer));
        }
        // Has to exist before the connection, or it would miss the warning.
        const tavlo::Capture log(tavlo::Category::SOCK, tavlo::Level::WARNING);
        peers::Server server(
            [&](CTCPSocket& client) { peers::stall(*peers::startTLS(client, settings)); });
        CTCPSSLClientSocket socket;
        EXPECT_TRUE(socket.connect(host, server.port()));
        // Exactly one of the two must be true: either the server is verified, or a warning names
        // host, port and the same reason that refusal() gives.
        EXPECT_NE(socket.isVerified(), log.contains(host + ":" + std::to_string(server.port()) +
                                                    ": " + socket.refusal()));
        return socket.refusal();
    };
    trustInSite("root");
    const std::string nobody =
                          "its certificate is from nobody whom this machine or the site trusts",
                      incomplete = nobody +
                                   ", and came without its issuer's, which the server "
                                   "should send unless that is a root",
                      middle = " (issuer: O=Acme, CN=Middle)";
    // The server sends only its own certificate, and neither site nor machine knows "inspection",
    // so the message adds the hint about the missing issuer.
    EXPECT_EQ(refusalOf("localhost", "inspected"), incomplete + " (issuer: O=Acme, CN=Inspection)");
    EXPECT_EQ(refusalOf("localhost", "renewed"), incomplete + middle);
    // The additional certificate isn't that of the issuer, so the chain is as incomplete as
    // without it.
    EXPECT_EQ(refusalOf("localhost", "renewed", "inspection"), incomplete + middle);
    // Now the issuer is there, but leads to "stranger", whom nobody trusts yet. The hint goes; the
    // issuer named is still that of the server's certificate, not the end of the chain.
    EXPECT_EQ(refusalOf("localhost", "renewed", "middle"), nobody + middle);
    // It is its own issuer, so nothing can be missing.
    EXPECT_EQ(refusalOf("localhost", "alone"), nobody + " (issuer: CN=Alone)");
    EXPECT_EQ(refusalOf("127.0.0.1", "server"),
              "its certificate is for another name (issuer: CN=Root)");
    // The site doesn't know the issuer, but the machine does.
    trustOnMachine("inspection");
    EXPECT_EQ(refusalOf("127.0.0.1", "inspected"),
              "its certificate is for another name (issuer: O=Acme, CN=Inspection)");
    EXPECT_EQ(refusalOf("localhost", "inspected"), "");
    trustOnMachine("stranger");
    // Trust in "stranger" alone isn't enough: without "middle" nothing links the server's
    // certificate to it. The next line sends "middle" and is accepted.
    EXPECT_EQ(refusalOf("localhost", "renewed"), incomplete + middle);
    EXPECT_EQ(refusalOf("localhost", "renewed", "middle"), "");
}

TEST_F(TLSSocket, refusesWhatTheSitesAuthorityHasRevoked) {
    // From the same authority but not on its list, to show that only the listed certificate is
    // refused.
    m_certificates.make("other", "/CN=Other", {"subjectAltName=DNS:localhost"}, "root");
    trustInSite("root");
    m_site.set("VERIFY_STRICT", "1");
    // Unlike an authority of the machine, one of the site passes the strict check without a list.
    EXPECT_EQ(statusOf("localhost"), 0);  // it needs no list
    m_certificates.listRevoked("root", "server");
    EXPECT_EQ(statusOf("localhost"), 4);
    EXPECT_EQ(statusOf("localhost", "other"), 0);
    trustOnMachine("root");
    // Trust by the machine as well doesn't outweigh the site's revocation.
    EXPECT_EQ(statusOf("localhost"), 4);
}

TEST_F(TLSSocket, fetchesListsWhereTheSiteIsStrict) {
    std::atomic<int> requests = 0;
    // Filled further down: the list needs the certificates, these need the address, and the
    // address needs the port of the running server.
    std::string list;
    peers::Server lists([&](CTCPSocket& client) {
        ++requests;
        // The part after the question mark has to be in the request too.
        EXPECT_THAT(peers::readHead(client), StartsWith("GET /root?of=1 HTTP/1.0\n"));
        peers::send(client, "HTTP/1.0 200 OK\r\n\r\n" + list);
    });
    const std::string address = "http://127.0.0.1:" + std::to_string(lists.port()) + "/root?of=1";
    for (const char* name : {"first", "second"})
        m_certificates.make(
            name, "/CN=Server",
            {"subjectAltName=DNS:localhost", "crlDistributionPoints=URI:" + address}, "root");
    // The list has "second" on it and not "first", so one download can show both outcomes.
    list = m_certificates.takeList("root", "second");
    // The machine's trust comes first, the site's second. The requests go 0, then 1 after "first"
    // is checked strictly, and stay at 1 for "second" and the whole second round, so a list once
    // fetched serves later sockets.
    for (const bool isSites : {false, true}) {
        isSites ? trustInSite("root") : trustOnMachine("root");
        EXPECT_EQ(statusOf("localhost", "second"), 0);
        // Without strictness nothing is fetched: 0 in the first round, and in the second still the
        // 1 left from the first.
        EXPECT_EQ(requests, int(isSites));
        m_site.set("VERIFY_STRICT", "1");
        EXPECT_EQ(statusOf("localhost", "first"), 0);
        EXPECT_NE(statusOf("localhost", "second"), 0);
        EXPECT_EQ(requests, 1);
        m_site.set("VERIFY_STRICT", "");
    }
}

TEST_F(TLSSocket, fetchesListsThroughItsProxy) {
    m_certificates.make("named", "/CN=Server",
                        {"subjectAltName=DNS:localhost",
                         "crlDistributionPoints=URI:http://lists.invalid/through-a-proxy"},
                        "root");
    trustInSite("root");
    m_site.set("VERIFY_STRICT", "1");
    peers::Server server(secure(peers::stall, "named"));
    // The function stands in for the download: it gets the address from the certificate and
    // returns the list. No host under .invalid exists, so the list can't have come by a direct
    // connection.
    CTCPSSLClientSocket socket([&](const std::string& address) {
        EXPECT_EQ(address, "http://lists.invalid/through-a-proxy");
        return m_certificates.takeList("root", "named");
    });
    ASSERT_TRUE(socket.connect("localhost", server.port()));
    EXPECT_EQ(socket.refusal(), "its certificate has been revoked (issuer: CN=Root)");
}

// As many servers do, this one doesn't send what lies between it and the root.
TEST_F(TLSSocket, fetchesListsAfterASilentAddressOfTheIssuer) {
    // Empty until the certificates exist, as they contain this server's port. Nobody asks before
    // the connection at the end.
    std::map<std::string, std::string> files;
    peers::Server network([&](CTCPSocket& client) {
        const std::string request = peers::readHead(client);
        // Cuts out what is between "GET /" (5 characters) and the next space: in "GET /middle
        // HTTP/1.0" that space is at 11, which leaves 6 characters, "middle".
        const std::string path = request.substr(5, request.find(' ', 5) - 5);
        if (path == "silent")
            return peers::stall(client);
        peers::send(client, "HTTP/1.0 200 OK\r\n\r\n" + files.at(path));
    });
    const std::string address = "URI:http://127.0.0.1:" + std::to_string(network.port()) + "/";
    m_certificates.make(
        "middle", "/CN=Middle",
        {"basicConstraints=critical,CA:TRUE", "crlDistributionPoints=" + address + "root.crl"},
        "root");
    // Names two places for its issuer's certificate, and the first never answers. The client has
    // to go on to the second to learn of "middle" at all.
    m_certificates.make(
        "named", "/CN=Server",
        {"subjectAltName=DNS:localhost", "crlDistributionPoints=" + address + "middle.crl",
         "authorityInfoAccess=caIssuers;" + address + "silent,caIssuers;" + address + "middle"},
        "middle");
    files = {{"middle", m_certificates.der("middle")},
             {"root.crl", m_certificates.takeList("root")},
             {"middle.crl", m_certificates.takeList("middle")}};
    // The machine knows only "root", so the chain needs the fetched "middle", and being strict
    // needs a list for each of the two certificates below the root.
    trustOnMachine("root");
    m_site.set("VERIFY_STRICT", "1");
    EXPECT_EQ(statusOf("localhost", "named"), 0);
}

// The server waits for us meanwhile, and has better things to do.
TEST_F(TLSSocket, hasFiveSecondsForAllLists) {
    peers::Server silent(peers::stall);
    const std::string address = "URI:http://127.0.0.1:" + std::to_string(silent.port()) + "/";
    // Three addresses that don't answer: a limit for each instead of for all would add up.
    m_certificates.make("named", "/CN=Server",
                        {"subjectAltName=DNS:localhost", "crlDistributionPoints=" + address + "1," +
                                                             address + "2," + address + "3"},
                        "root");
    trustInSite("root");
    m_site.set("VERIFY_STRICT", "1");
    const auto start = std::chrono::steady_clock::now();
    // The lists can't be had, but the authority is the site's, so their absence is no reason to
    // refuse.
    EXPECT_EQ(statusOf("localhost", "named"), 0);
    EXPECT_EQ(statusOf("localhost", "named"), 0);
    // Two full waits of five seconds would take ten. Less than nine means that the second
    // connection doesn't wait as long again.
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(9));
}

TEST_F(TLSSocket, waitsForNoListOnceCancelled) {
    host::AbortFlag isCancelled = false;
    peers::Server silent([&](CTCPSocket& client) {
        // The request for the list itself sets the flag, so the cancellation comes while the
        // client is waiting for an answer.
        isCancelled = true;
        peers::stall(client);
    });
    m_certificates.make(
        "named", "/CN=Server",
        {"subjectAltName=DNS:localhost",
         "crlDistributionPoints=URI:http://127.0.0.1:" + std::to_string(silent.port()) + "/"},
        "root");
    trustInSite("root");
    m_site.set("VERIFY_STRICT", "1");
    // Its own limit of a minute is far off, so only the flag can end the wait early.
    const SocketWatch watch({std::chrono::minutes(1), &isCancelled});
    const auto start = std::chrono::steady_clock::now();
    // The status doesn't matter here, only how long it took: less than the five seconds that
    // silent lists are allowed.
    statusOf("localhost", "named");
    EXPECT_TRUE(isCancelled);
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(3));
}

TEST_F(TLSSocket, knowsTheRenewalOfAnAuthorityThatHasExpired) {
    // Signs the certificate again with its own key, for 0 days. Name and key stay the same, so
    // what the original has signed fits this one too, but it has expired.
    const auto makeExpired = [&](const std::string& name, const std::string& from) {
        m_certificates.run({"openssl", "x509", "-in", m_certificates.pem(from), "-signkey",
                            m_certificates.key(from), "-days", "0", "-out",
                            m_certificates.pem(name)});
    };
    makeExpired("old root", "root");
    trustInSite("old root");
    EXPECT_EQ(statusOf("localhost"), 1);
    // The site still has only the expired one. The valid one with the same name and key now
    // completes the chain, so the server is accepted.
    trustOnMachine("root");
    EXPECT_EQ(statusOf("localhost"), 0);
    // The way round the old root must not hide another fault, here the name.
    EXPECT_EQ(statusOf("127.0.0.1"), 2);
}

TEST_F(TLSSocket, tellsAWrongDateFromEverythingElse) {
    // Has the name of "root" but a key of its own, so what it signs looks right until the
    // signature is checked.
    m_certificates.make("other", "/CN=Root", {"basicConstraints=critical,CA:TRUE"});
    // Makes a key with a certificate signed by itself, then has the issuer sign that certificate
    // again for 0 days. The result takes the place of the first, and the key still belongs to it.
    const auto makeExpired = [&](const std::string& name, const std::string& issuer) {
        m_certificates.make(name, "/CN=Server", {"subjectAltName=DNS:localhost"});
        m_certificates.run({"openssl", "x509", "-in", m_certificates.pem(name), "-CA",
                            m_certificates.pem(issuer), "-CAkey", m_certificates.key(issuer),
                            "-days", "0", "-out", m_certificates.pem(name)});
    };
    makeExpired("expired", "root");
    makeExpired("forged", "other");
    // True only if the date is the single fault. Before a connection there is nothing to judge, so
    // it must be false then.
    const auto isOnlyDateWrong = [&](const std::string& host, const std::string& certificate) {
        peers::Server server(secure(peers::stall, certificate));
        CTCPSSLClientSocket socket;
        EXPECT_FALSE(socket.isOnlyDateWrong());
        EXPECT_TRUE(socket.connect(host, server.port()));
        EXPECT_EQ(socket.isVerified(), certificate == "server" && host == "localhost");
        return socket.isOnlyDateWrong();
    };
    // The machine's round comes last because the strict check after the loop needs its trust
    // without the site's.
    for (const bool isSites : {true, false}) {
        if (isSites)
            trustInSite("root");
        else
            m_site.trust({}), trustOnMachine("root");
        EXPECT_TRUE(isOnlyDateWrong("localhost", "expired"));
        // Two faults, date and name, so the date isn't the only one.
        EXPECT_FALSE(isOnlyDateWrong("127.0.0.1", "expired"));
        EXPECT_FALSE(isOnlyDateWrong("localhost", "forged"));
        EXPECT_FALSE(isOnlyDateWrong("localhost", "server"));
    }
    m_site.set("VERIFY_STRICT", "1");  // nobody knows whether it has been revoked
    EXPECT_FALSE(isOnlyDateWrong("localhost", "expired"));
    trustInSite("root");  // an authority of the company's own need not publish that
    EXPECT_TRUE(isOnlyDateWrong("localhost", "expired"));
}

// The library finds nothing wrong with a server that shows no certificate at all.
TEST_F(TLSSocket, doesNotVerifyAnAnonymousServer) {
    TLSSettings settings;
    // Version 1.3 has no anonymous suites, so the handshake has to stay at 1.2. The library also
    // refuses them by default, hence the security level of 0 in the next line.
    settings.protocols = TLSSettings::TLSv1_2;
    settings.ciphers = "AECDH-AES256-SHA:@SECLEVEL=0";
    peers::Server server(
        [&](CTCPSocket& client) { peers::stall(*peers::startTLS(client, settings)); });
    // Client and server need the same settings, or they would have no suite in common.
    COpenSSLSocket socket(COpenSSLSocket::Client, settings);
    ASSERT_TRUE(socket.connect("localhost", server.port()));
    EXPECT_FALSE(socket.isVerified());
    EXPECT_EQ(socket.verifyStatus(), 4);
}

// There is no certificate here either, but the handshake succeeds only if both sides have the same
// key, and that proves who the server is.
TEST_F(TLSSocket, knowsAServerByACommonKey) {
    TLSSettings known, other;
    known.protocols = TLSSettings::TLSv1_2;
    known.ciphers = "PSK";
    known.preSharedKeys = {{"agent", "key of the agent"}};
    other = known;
    other.preSharedKeys = {{"agent", "another key"}};
    peers::Server server(
        [&](CTCPSocket& client) { peers::stall(*peers::startTLS(client, known)); });

    COpenSSLSocket socket(COpenSSLSocket::Client, known);
    ASSERT_TRUE(socket.connect("localhost", server.port()));
    EXPECT_TRUE(socket.isVerified());
    // The name of the key is the same and only the key differs, so this is a failed handshake and
    // not a connection without verification.
    EXPECT_THROW(COpenSSLSocket(COpenSSLSocket::Client, other).connect("localhost", server.port()),
                 std::runtime_error);
}

TEST_F(TLSSocket, throwsWhenThereIsNoHandshake) {
    TLSSettings old = peers::identity(m_certificates, "server");
    // The server speaks nothing newer than this version, and the client doesn't accept it.
    old.protocols = TLSSettings::TLSv1;
    const struct {
        const char* name;
        peers::Server::Serve serve;
    } cases[] = {
        {"plain text",
         [](CTCPSocket& client) {
             peers::send(client, "HTTP/1.0 400 Bad Request\r\n\r\n");
             peers::stall(client);
         }},
        {"silent end", [](CTCPSocket&) {}},
        {"reset",
         [](CTCPSocket& client) {
             char hello;  // earlier it would be the connection that fails
             int error;
             client.read(CTCPSocket::WaitSome, &hello, 1, error);
             peers::cutOff(client);
         }},
        {"too old", [&](CTCPSocket& client) { peers::startTLS(client, old); }},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.name);
        peers::Server server(test.serve);
        CTCPSSLClientSocket socket;
        try {
            socket.connect("localhost", server.port());
            // Reached only if connect() didn't throw.
            ADD_FAILURE();
        } catch (const std::runtime_error& error) {
            // The beginning stops at "SSL_ERROR_S" to fit both SSL_ERROR_SSL, for a breach of the
            // protocol, and SSL_ERROR_SYSCALL, for a lost connection.
            EXPECT_THAT(error.what(),
                        AllOf(StartsWith("COpenSSLSocket::handshake -- error initiating SSL "
                                         "connection --SSL_ERROR_S"),
                              HasSubstr(" -- verifyResult:")));
        }
        // After the exception the socket must not keep a connection that is only half set up.
        EXPECT_FALSE(socket.isConnected());
        EXPECT_EQ(socket.getHandle(), invalidSocket);
    }
}

TEST_F(TLSSocket, tellsSilence) {
    peers::Server server(peers::stall);
    CTCPSSLClientSocket socket;
    EXPECT_THROW(socket.connect("localhost", server.port(), {std::chrono::milliseconds(200)}),
                 std::runtime_error);
    // The connection itself succeeded and the silence came during the handshake, yet it counts as
    // a timeout of connecting, and can still be asked for after the exception.
    EXPECT_EQ(socket.connectError(), host::SocketError::TimedOut);
}

TEST_F(TLSSocket, goesOnInATunnel) {
    trustInSite("root");
    const auto serveTLS = secure([](CTCPSocket& client) { peers::send(client, "hello"); });
    // Reads the request in plain text and then starts TLS on the same connection.
    peers::Server proxy([&](CTCPSocket& client) {
        peers::readHead(client);
        serveTLS(client);
    });
    CTCPSocket plain;
    ASSERT_TRUE(plain.connect("127.0.0.1", proxy.port()));
    peers::send(plain, "CONNECT localhost:443 HTTP/1.1\r\n\r\n");
    plain.setTargetHost("localhost", 443);

    CTCPSSLClientSocket socket;
    socket.adoptConnection(plain);
    EXPECT_TRUE(socket.isVerified());
    EXPECT_EQ(socket.label(), " ()");
    EXPECT_EQ(socket.getRemoteHost(), "127.0.0.1");
    EXPECT_EQ(socket.getTargetPort(), 443);
    EXPECT_EQ(peers::readAll(socket), "hello");
    // Counts the text, not the encrypted records. The plain socket's count stays at the 34
    // characters of the CONNECT request, without the handshake.
    EXPECT_EQ(socket.bytesRead(), 5u);
    EXPECT_EQ(plain.bytesWritten(), 34u);
}

TEST_F(TLSSocket, readsInThreeWays) {
    peers::Server server(secure([](CTCPSocket& client) {
        char go;
        int error;
        // Until the client sends a byte the server sends nothing, so the first read without
        // waiting surely finds nothing.
        client.read(CTCPSocket::WaitAll, &go, 1, error);
        peers::send(client, "abc");
        peers::send(client, "defgh");
        client.read(CTCPSocket::WaitAll, &go, 1, error);
    }));
    CTCPSSLClientSocket socket;
    ASSERT_TRUE(socket.connect("localhost", server.port()));
    char buffer[8];
    int error = 0;
    // Nothing there yet is 0 without an error, which differs from the end of the connection below.
    EXPECT_EQ(socket.read(CTCPSocket::NoWait, buffer, 8, error), 0);
    EXPECT_EQ(error, 0);

    peers::send(socket, "1");
    // To give one byte the library has to decrypt the whole record "abc", and keeps "bc".
    EXPECT_EQ(socket.read(CTCPSocket::WaitAll, buffer, 1, error), 1);
    // The system has nothing more of the first record, the socket has.
    CMassSocketWaiter waiter;
    CMassSocketWaiter::Result ready;
    waiter.addRead(&socket);
    EXPECT_TRUE(socket.hasPendingData());
    EXPECT_TRUE(waiter.wait(ready));
    // Gives the 2 bytes left of the first record instead of waiting until all 8 are there.
    EXPECT_EQ(socket.read(CTCPSocket::WaitSome, buffer, 8, error), 2);
    EXPECT_EQ(socket.read(CTCPSocket::WaitAll, buffer, 5, error), 5);
    EXPECT_EQ(std::string(buffer, 5), "defgh");

    EXPECT_THROW(socket.read(CTCPSocket::WaitTypes(3), buffer, 8, error), std::runtime_error);
    // Lets the server finish, so the 8 bytes wanted next can never come: -1, and no error as the
    // connection ended in order.
    peers::send(socket, "2");
    EXPECT_EQ(socket.read(CTCPSocket::WaitAll, buffer, 8, error), -1);
    EXPECT_EQ(error, 0);
}

TEST_F(TLSSocket, survivesABrokenConnection) {
    peers::Server server(secure(peers::cutOff));
    for (const auto wait : {CTCPSocket::NoWait, CTCPSocket::WaitSome, CTCPSocket::WaitAll}) {
        CTCPSSLClientSocket socket;
        ASSERT_TRUE(socket.connect("localhost", server.port()));
        // Large, and written again and again, because the first writes can still succeed before
        // the system notices the broken connection.
        const std::string text(1 << 20, 'x');
        int error = 0, count = 1;
        // A count of 0 without an error only means that the system takes nothing at the moment, so
        // it tries again. A negative count or an error ends the loop.
        while (count > 0 || (count == 0 && error == 0))
            count = socket.write(wait, text.data(), int(text.size()), error);
        EXPECT_NE(error, 0);
        char byte;
        EXPECT_LE(socket.read(wait, &byte, 1, error), 0);
    }
}

TEST_F(TLSSocket, writesWhatTheSystemTakes) {
    std::atomic<bool> isFull = false;
    std::promise<std::string> received;
    peers::Server server(secure([&](CTCPSocket& client) {
        // Reads nothing until the client has met a full connection, so that a write of 0 bytes
        // really happens.
        while (!isFull)
            std::this_thread::yield();
        received.set_value(peers::readAll(client));
    }));
    CTCPSSLClientSocket socket;
    ASSERT_TRUE(socket.connect("localhost", server.port()));
    // 32 MiB, meant to be more than the system buffers for a connection that nobody reads.
    std::string text(32 << 20, '\0');
    // The values go 0, 3, 7, 11 and so on, so text shifted by a byte wouldn't compare equal.
    for (size_t i = 0; i < text.size(); ++i)
        text[i] = char(i * 31 >> 3);
    // Moves on only by what was taken. After a 0 the same bytes are offered again from a new
    // piece, which OpenSSL refuses by default unless told that the buffer may move.
    size_t sent = 0;
    while (sent < text.size()) {
        // Somewhere else in memory each time.
        const std::string piece = text.substr(sent, 1 << 16);
        int error;
        const int count = socket.write(CTCPSocket::NoWait, piece.data(), int(piece.size()), error);
        ASSERT_GE(count, 0);
        ASSERT_EQ(error, 0);
        isFull = isFull || count == 0;
        sent += size_t(count);
    }
    // Has to come before the wait for the result, since the server reads until the connection
    // ends.
    socket.close();
    EXPECT_TRUE(isFull);
    // Compared outside the macro, which would print both texts of 32 MiB if they differed.
    EXPECT_TRUE(received.get_future().get() == text);
}

TEST_F(TLSSocket, refusesDamagedIntermediates) {
    const std::string root = m_certificates.der("root"), server = m_certificates.der("server");
    // Verifies without a connection: the server's certificate, what came with it, the name wanted,
    // and the authorities trusted.
    const auto verify = [&](const std::vector<std::string>& intermediates) {
        return CSSPISSLSocket::verifyCertificate({server, intermediates, "localhost"}, {root})
            .isTrusted();
    };
    const tavlo::Capture log(tavlo::Category::SOCK);
    EXPECT_TRUE(verify({}));
    EXPECT_TRUE(log.contains("SSPI: Application trusts applied"));
    // "root" signed the server's certificate directly, so the chain doesn't need the damaged one.
    // It is refused all the same.
    EXPECT_FALSE(verify({"damaged"}));
    EXPECT_TRUE(log.contains("SSPI: Unable to parse intermediate certificate - 0x80092002"));
}

}  // namespace
