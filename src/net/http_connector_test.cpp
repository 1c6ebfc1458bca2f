/*
 * Runs connectThroughHttp against small servers in this process that play the proxy, and in some
 * tests Kerberos' server too. The simpler tests give the fixture's connect() a function that makes
 * the answers for a connection, and then look at the requests it has recorded. Tests about what is
 * remembered between attempts run a server of their own and keep one ProxyCandidate, since each
 * route() starts with an empty memory. They move the clocks instead of waiting. Servers answer on
 * threads of their own, so what they touch must outlive them.
 */
#include "net/connector.h"

#include <gssapi/gssapi.h>
#include <gtest/gtest.h>

#include <fstream>
#include <set>

#include "host/clock.h"
#include "host/logon/test_ntlm.h"
#include "log/config.h"
#include "net/handed_settings.h"
#include "peers/server.h"
#include "platform/base64.h"
#include "security/username_password_credential.h"
#include "text/strings.h"

using namespace std::chrono_literals;

namespace net {
namespace {

constexpr const char* granted = "HTTP/1.1 200 OK\r\n\r\n";

// The length is that of "logon", which the connector has to drain before it can read the next
// answer on the connection. An offer may bring further header lines along, parted by "\r\n".
std::string refused(const std::string& offer) {
    return "HTTP/1.1 407 Who is it?\r\nProxy-Authenticate: " + offer +
           "\r\nContent-Length: 5\r\n\r\nlogon";
}

// Splits at "\n" alone, which is how peers::readHead ends its lines. Empty if the header is
// missing, which the tests take for a request without a logon.
std::string headerOf(const std::string& request, const std::string& name) {
    for (const std::string& line : splitAny(request, "\n")) {
        if (startsWith(line, name + ": ", true))
            return line.substr(name.size() + 2);
    }
    return {};
}

// The proxy's end of a logon, which the library judges.
class Acceptor {
public:
    // The context lasts over several requests, so there is one Acceptor for each connection.
    ~Acceptor() {
        OM_uint32 minor;
        gss_delete_sec_context(&minor, &m_context, GSS_C_NO_BUFFER);
    }

    std::string answer(const std::string& scheme, const std::string& request) {
        const std::string words = headerOf(request, "Proxy-Authorization");
        if (words.empty())
            return refused(scheme);
        // Cuts off the scheme and a space without comparing them, so the request must use the
        // scheme that was passed in.
        std::string token = base64Decode(words.substr(scheme.size() + 1));
        gss_buffer_desc input{token.size(), token.data()}, output{};
        OM_uint32 minor;
        // m_context carries the state from one token to the next; the first call creates it.
        const OM_uint32 major = gss_accept_sec_context(&minor, &m_context, GSS_C_NO_CREDENTIAL,
                                                       &input, GSS_C_NO_CHANNEL_BINDINGS, nullptr,
                                                       nullptr, &output, nullptr, nullptr, nullptr);
        const std::string challenge =
            base64Encode({static_cast<char*>(output.value), output.length});
        // Only now, after the token has been copied into the challenge.
        gss_release_buffer(&minor, &output);
        if (major == GSS_S_COMPLETE)
            return granted;
        // After an error the scheme is offered bare, as at the beginning, which is a refusal.
        // Otherwise the logon goes on, and the token follows the scheme.
        return refused(GSS_ERROR(major) ? scheme : scheme + ' ' + challenge);
    }

private:
    gss_ctx_id_t m_context = GSS_C_NO_CONTEXT;
};

class HttpConnector : public testing::Test {
protected:
    using Answer = std::function<std::string(const std::string& request)>;

    // The proxy answers each request on a connection, and sends "tunnel" behind a 200.
    std::unique_ptr<CTCPSocket> connect(std::function<Answer()> makeAnswer,
                                        std::chrono::milliseconds timeout = 10s) {
        // The old server goes first, as its threads write into m_requests.
        m_server.reset();
        m_requests.clear();
        // Copies makeAnswer, because the server lives on after this call has returned.
        m_server.emplace([=, this](CTCPSocket& client) {
            // Called once for each connection, so that an answer can keep state that belongs to
            // one.
            const Answer answer = makeAnswer();
            for (std::string text; text != granted;) {
                const std::string request = peers::readHead(client);
                // The connector has closed the connection.
                if (request.empty())
                    return;
                m_requests.push_back(request);
                text = answer(request);
                peers::send(client, text);
            }
            peers::send(client, "tunnel");
            peers::readAll(client);
        });
        Tunnel tunnel = connectThroughHttp(route(m_server->port()), {timeout, &m_abort});
        m_authRequired = tunnel.authRequired;
        std::unique_ptr<CTCPSocket> socket = std::move(tunnel.socket);
        if (socket) {
            char text[6];
            int error;
            // Also shows that reading the head took nothing beyond the empty line: these six bytes
            // may come right behind it.
            EXPECT_EQ(socket->read(CTCPSocket::WaitAll, text, sizeof text, error), 6);
            EXPECT_EQ(std::string(text, 6), "tunnel");
            EXPECT_EQ(socket->getTargetHost(), "appliance.example");
            EXPECT_EQ(socket->getTargetPort(), 443);
        }
        return socket;
    }
    ProxyCandidate route(uint16_t proxyPort) const {
        const ProxyServer proxy{ProxyServer::Http, {"127.0.0.1", proxyPort}};
        // Nothing is known of earlier attempts here. Tests in which a refusal must be remembered
        // call this once and keep the result.
        const auto known = std::make_shared<KnownProxies>(std::make_unique<HandedSettings>(), 'n');
        // Without a credential set by the test this is null, and there is no user to log on with.
        known->setCredential(proxy, m_credential);
        return {proxy, {"appliance.example", 443}, known};
    }
    // The same answer to everybody.
    std::unique_ptr<CTCPSocket> connect(const std::string& text,
                                        std::chrono::milliseconds timeout = 10s) {
        return connect([=] { return [=](const std::string&) { return text; }; }, timeout);
    }
    std::unique_ptr<CTCPSocket> connectAs(const std::string& scheme) {
        return connect([=] {
            // Shared, because a std::function must be copyable, and a copied Acceptor would delete
            // its context twice. Each connection gets a new one.
            return [=, acceptor = std::make_shared<Acceptor>()](const std::string& request) {
                return acceptor->answer(scheme, request);
            };
        });
    }
    static std::shared_ptr<ICredential> user(std::u16string password,
                                             std::u16string name = u"corp\\alice") {
        return std::make_shared<UsernamePasswordCredential>(
            std::move(name),
            SecureBuffer::fromBytes(password.data(), (password.size() + 1) * sizeof(char16_t)));
    }
    // For the domain "CORP".
    void useKerberos(const peers::Server& server) {
        // Points the realm at a local port. The limit of 1 makes the library use TCP, which the
        // test's server speaks, and without DNS it finds no other server.
        std::ofstream(m_machine.path() + "krb5.conf")
            << "[libdefaults]\ndns_lookup_kdc = false\nudp_preference_limit = 1\n"
               "[realms]\nCORP = {\nkdc = 127.0.0.1:"
            << server.port() << "\n}\n";
    }
    size_t requests() {
        // Ends the server before the count is read, as its threads add to m_requests.
        m_server.reset();
        return m_requests.size();
    }

    host::TestHost m_machine;
    host::TestNtlm m_ntlm{m_machine};
    const tavlo::Capture m_log{tavlo::Category::SOCK_PROXY};
    std::shared_ptr<ICredential> m_credential;
    const host::AbortFlag m_abort = false;
    bool m_authRequired = false;
    std::vector<std::string> m_requests;
    // Declared last and so destroyed first, while the members that its threads use still exist.
    std::optional<peers::Server> m_server;
};

TEST_F(HttpConnector, asksForATunnel) {
    EXPECT_TRUE(connect(granted));
    EXPECT_FALSE(m_authRequired);
    ASSERT_EQ(requests(), 1u);
    // The whole request: no authorization is sent before the proxy has asked for one.
    EXPECT_EQ(m_requests[0],
              "CONNECT appliance.example:443 HTTP/1.1\n"
              "Host: appliance.example\n"
              "Proxy-Connection: keep-alive\n"
              "User-Agent: Mozilla/5.0 (compatible; MSIE 9.0; Windows NT 7.1; Olvane)\n"
              "Content-Length: 0\n");
}

TEST_F(HttpConnector, logsOnWithTheSecurityPackages) {
    for (const std::string scheme : {"NTLM", "Negotiate"}) {
        m_credential = user(u"secret");
        EXPECT_TRUE(connectAs(scheme)) << scheme;
        // The bare request, the first token, and the reply to the challenge.
        EXPECT_EQ(requests(), 3u) << scheme;

        m_credential = user(u"guess");
        EXPECT_FALSE(connectAs(scheme)) << scheme;
        EXPECT_TRUE(m_authRequired) << scheme;
        // The refusal of the last token ends it; the same password isn't tried a second time.
        EXPECT_EQ(requests(), 3u) << scheme;

        m_credential = user(u"secret", u"alice@company.com");
        EXPECT_TRUE(connectAs(scheme)) << scheme;
    }
}

TEST_F(HttpConnector, logsOnWithBasic) {
    const char* answer = granted;
    // Refers to answer, which changes below.
    const auto proxy = [&] {
        return [&](const std::string& request) {
            const std::string words = headerOf(request, "Proxy-Authorization");
            return words == "Basic " + base64Encode("corp\\alice:secret") ? answer
                                                                          : refused("Basic");
        };
    };
    m_credential = user(u"secret");
    EXPECT_TRUE(connect(proxy));
    EXPECT_EQ(requests(), 2u);

    // The password is right, and nobody has to be asked for it.
    answer = "HTTP/1.1 503 Service Unavailable\r\nContent-Length: 0\r\n\r\n";
    // The proxy takes the password but opens no tunnel.
    EXPECT_FALSE(connect(proxy));
    EXPECT_FALSE(m_authRequired);
    EXPECT_EQ(requests(), 2u);

    m_credential = user(u"guess");
    EXPECT_FALSE(connect(proxy));
    EXPECT_TRUE(m_authRequired);
    // One bare request and one with the wrong password, which isn't repeated.
    EXPECT_EQ(requests(), 2u);
}

TEST_F(HttpConnector, showsARefusedPasswordAFewTimesAnHour) {
    std::atomic<int> shown = 0;
    std::atomic<bool> isRight = false;
    peers::Server server([&](CTCPSocket& client) {
        for (std::string request; !(request = peers::readHead(client)).empty();) {
            const bool isLogon = !headerOf(request, "Proxy-Authorization").empty();
            shown += isLogon;
            // Makes an answer slow enough for the five attempts below to overlap.
            std::this_thread::sleep_for(20ms);
            peers::send(client, isLogon && isRight ? granted : refused("Basic"));
        }
    });
    m_credential = user(u"old");
    // One route for all attempts, as the memory of refused passwords hangs on it.
    const ProxyCandidate way = route(server.port());
    const auto attempt = [&] { return connectThroughHttp(way, {10s, &m_abort}).socket != nullptr; };
    {
        // The threads are joined at the end of this block, so the count is final when it is
        // checked.
        std::vector<std::jthread> atOnce;
        for (int i = 0; i < 5; ++i)
            atOnce.emplace_back(attempt);
    }
    // Of five attempts at once only one shows the password; the others must not repeat it.
    EXPECT_EQ(shown, 1);
    host::shiftClocks(2min, 2min);
    attempt();
    EXPECT_EQ(shown, 2);
    // Twenty attempts, three minutes apart, cover an hour. With the two from before, the password
    // may be shown five times in all.
    for (int i = 0; i < 20; ++i) {
        host::shiftClocks(3min, 3min);
        attempt();
    }
    EXPECT_LE(shown, 5);

    way.known->setCredential(way.proxy, user(u"old"));
    EXPECT_FALSE(attempt());
    isRight = true;
    // A new password is tried at once, though the old one was still being held back.
    way.known->setCredential(way.proxy, user(u"new"));
    EXPECT_TRUE(attempt());
}

TEST_F(HttpConnector, hidesThePasswordFromAnImpostor) {
    m_machine.set({{"interfaces", {{{"name", "eth0"}, {"addresses", {"10.0.0.5/24"}}}}}});
    std::string offer = "NTLM";
    std::string heard;
    peers::Server server([&](CTCPSocket& client) {
        Acceptor acceptor;
        for (std::string request; !(request = peers::readHead(client)).empty();) {
            // While it offers NTLM the server is an honest proxy. Afterwards it asks for Basic,
            // which would give it the password, and notes what it hears.
            if (offer == "NTLM") {
                peers::send(client, acceptor.answer(offer, request));
                continue;
            }
            heard += headerOf(request, "Proxy-Authorization");
            peers::send(client, refused(offer));
        }
    });
    m_credential = user(u"secret");
    const ProxyCandidate way = route(server.port());
    EXPECT_TRUE(connectThroughHttp(way, {10s, &m_abort}).socket);
    offer = "Basic";
    // The second round sets the first clock back by 400 days while the other moves on by an hour.
    // Neither may bring the password out.
    for (const int days : {0, -400}) {
        host::shiftClocks(std::chrono::days(days), 1h);
        const Tunnel tunnel = connectThroughHttp(way, {10s, &m_abort});
        // The logon is reported as required instead of Basic being used silently.
        EXPECT_TRUE(tunnel.authRequired && !tunnel.socket);
        EXPECT_EQ(heard, "");
    }

    // By then the company may have another proxy.
    host::shiftClocks(std::chrono::days(4), std::chrono::days(4));
    connectThroughHttp(way, {10s, &m_abort});
    // After four more days on both clocks Basic is allowed again.
    EXPECT_EQ(heard, "Basic " + base64Encode("corp\\alice:secret"));
}

TEST_F(HttpConnector, movesOnToAnotherScheme) {
    // Empty passwords can't be used with the security packages.
    m_credential = user(u"");
    // The header name and the schemes come in unusual case, and Basic with a realm behind it. None
    // of this may keep the connector from finding the second offer.
    EXPECT_TRUE(connect([] {
        return [](const std::string& request) {
            return headerOf(request, "Proxy-Authorization").starts_with("Basic ")
                       ? granted
                       : refused("ntlm\r\nproxy-authenticate: BASIC realm=\"all\"");
        };
    }));
    EXPECT_TRUE(m_log.contains("HTTP: Trying 2"));
    EXPECT_EQ(requests(), 3u);
}

// Writes the length as a single byte, so the content must be shorter than 128 bytes.
std::string der(int tag, const std::string& content) {
    return std::string{char(tag), char(content.size())} + content;
}

enum KerberosError : char { UserUnknown = 6, PasswordWrong = 24 };

// What Kerberos' server of the domain does to whoever wants to log on.
void refuseByKerberos(CTCPSocket& client, KerberosError why) {
    // A number within a numbered field: number(0xA0, 5) is A0 03 02 01 05.
    const auto number = [](int tag, char value) { return der(tag, der(0x02, {value})); };
    const std::string server =
        der(0x30, number(0xA0, 2) + der(0xA1, der(0x30, der(0x1B, "krbtgt"))));
    // Kerberos' error message, with protocol version 5 and message type 30. The reason is in field
    // A6, followed by the realm and the name of the server.
    const std::string error = der(
        0x7E, der(0x30, number(0xA0, 5) + number(0xA1, 30) +
                            der(0xA4, der(0x18, "20260101000000Z")) + number(0xA5, 0) +
                            number(0xA6, why) + der(0xA9, der(0x1B, "CORP")) + der(0xAA, server)));
    char request[4];
    int failure;
    // Reads only the length in front of the request, since the answer is the same whatever was
    // asked.
    client.read(CTCPSocket::WaitAll, request, sizeof request, failure);
    // Over TCP a message follows its length in four bytes, highest first. Three are zero here, as
    // the message is short.
    peers::send(client, std::string(3, '\0') + char(error.size()) + error);
    // Takes in the rest of the request, because closing with unread bytes could reset the
    // connection and cost the client the answer.
    peers::readAll(client);
}

// The domain counts a wrong password that Kerberos shows it, of which the proxy hears nothing. But
// when its server is away, nobody has seen the password.
TEST_F(HttpConnector, sparesTheDomainToo) {
    m_credential = user(u"guess");
    peers::Server server([](CTCPSocket& client) {
        while (!peers::readHead(client).empty())
            peers::send(client, refused("Negotiate"));
    });
    // Optional, so that it can be taken away in the middle of the test.
    std::optional<peers::Server> kerberos(
        [](CTCPSocket& client) { refuseByKerberos(client, PasswordWrong); });
    useKerberos(*kerberos);
    // Each call has a new route, so nothing is left over from the call before. If beginLogon gives
    // nothing afterwards, the attempt has counted as a refusal of the password.
    const auto isCounted = [&] {
        const ProxyCandidate way = route(server.port());
        EXPECT_FALSE(connectThroughHttp(way, {10s, &m_abort}).socket);
        return way.known->beginLogon(way.proxy) == nullptr;
    };
    EXPECT_TRUE(isCounted());
    // The configuration still names the port, but nobody answers there any more.
    kerberos.reset();
    EXPECT_FALSE(isCounted());
}

// Each time that the domain sees a wrong password the user's account is nearer to being locked. But
// it may have users whom Kerberos doesn't know.
TEST_F(HttpConnector, showsTheDomainAWrongPasswordOnce) {
    m_credential = user(u"guess");
    std::set<std::string> heard;
    peers::Server server([&](CTCPSocket& client) {
        for (std::string request; !(request = peers::readHead(client)).empty();) {
            const std::string words = headerOf(request, "Proxy-Authorization");
            // A request without a logon adds "", as there are no words to cut.
            heard.insert(words.substr(0, words.find(' ')));
            peers::send(client, refused("Negotiate\r\nProxy-Authenticate: NTLM\r\n"
                                        "Proxy-Authenticate: Basic"));
        }
    });
    // Atomic, because Kerberos' thread reads it while the test changes it.
    std::atomic<KerberosError> why = PasswordWrong;
    const peers::Server kerberos([&](CTCPSocket& client) { refuseByKerberos(client, why); });
    useKerberos(kerberos);
    const auto schemes = [&] {
        heard.clear();
        EXPECT_FALSE(connectThroughHttp(route(server.port()), {10s, &m_abort}).socket);
        return heard;
    };
    // Kerberos has seen the wrong password. Negotiate and NTLM would show it to the domain again
    // and so never reach the proxy, while Basic is still tried.
    EXPECT_EQ(schemes(), (std::set<std::string>{"", "Basic"}));
    why = UserUnknown;
    // Kerberos didn't know the user and so checked no password, which leaves every scheme open.
    EXPECT_EQ(schemes(), (std::set<std::string>{"", "Negotiate", "NTLM", "Basic"}));
}

// As with an account that the proxy keeps itself, beside those of the domain.
TEST_F(HttpConnector, logsOnToAnAccountThatOnlyBasicKnows) {
    std::atomic<int> shown = 0;
    std::atomic<bool> isKnown = true;
    std::string domainScheme;
    peers::Server server([&](CTCPSocket& client) {
        Acceptor domain;
        std::string first;  // a connection is for one scheme, as with Squid
        for (std::string request; !(request = peers::readHead(client)).empty();) {
            const std::string words = headerOf(request, "Proxy-Authorization");
            const std::string scheme = words.substr(0, words.find(' '));
            if (first.empty())
                first = scheme;
            // Basic counts only on a connection that began with it. After a token of NTLM on the
            // same connection it is refused, so the connector has to open another.
            const bool isBasic = scheme == "Basic" && first == scheme;
            shown += isBasic;
            std::string answer = isBasic           ? isKnown ? granted : refused(domainScheme)
                                           : first == scheme ? domain.answer(domainScheme, request)
                                                   : refused(domainScheme);
            // Beside a challenge no other scheme is named.
            if (answer.find(domainScheme + '\r') != answer.npos)
                answer.insert(answer.find('\n') + 1, "Proxy-Authenticate: Basic\r\n");
            peers::send(client, answer);
        }
    });
    m_credential = user(u"local");
    for (const char* const scheme : {"NTLM", "Negotiate"}) {
        domainScheme = scheme;
        const ProxyCandidate way = route(server.port());
        const auto attempt = [&] {
            return connectThroughHttp(way, {10s, &m_abort}).socket != nullptr;
        };
        shown = 0;
        isKnown = true;
        EXPECT_TRUE(attempt()) << scheme;
        EXPECT_TRUE(attempt()) << scheme;
        // Each of the two attempts has shown the password to Basic once.
        EXPECT_EQ(shown, 2) << scheme;

        // Both refusals count.
        isKnown = false;
        EXPECT_FALSE(attempt()) << scheme;
        host::shiftClocks(2min, 2min);
        EXPECT_FALSE(attempt()) << scheme;
        // The first attempt shows it a third time. Two minutes would be enough after a single
        // refusal, but here the domain and Basic have both refused, so the second attempt must
        // hold it back.
        EXPECT_EQ(shown, 3) << scheme;
    }
}

// As administrators write it into /etc/environment.
TEST_F(HttpConnector, knowsThePasswordOfTheMachinesEnvironment) {
    std::string right = "p@ss";
    std::atomic<int> shown = 0;
    peers::Server server([&](CTCPSocket& client) {
        for (std::string request; !(request = peers::readHead(client)).empty();) {
            const std::string words = headerOf(request, "Proxy-Authorization");
            shown += !words.empty();
            peers::send(client, words == "Basic " + base64Encode("ada:" + right)
                                    ? granted
                                    : refused("Basic"));
        }
    });
    // m_credential isn't set, so the environment is the only source of a password.
    const ProxyCandidate way = route(server.port());
    const auto attempt = [&] { return connectThroughHttp(way, {10s, &m_abort}).socket != nullptr; };
    const auto write = [&](const std::string& password, uint16_t port) {
        setenv("https_proxy",
               ("http://ada:" + password + "@127.0.0.1:" + std::to_string(port)).c_str(), true);
    };
    // "%40" is the "@" of the password. The port is another one, so this entry isn't for the proxy
    // in question and mustn't be used.
    write("p%40ss", server.port() + 1);
    EXPECT_FALSE(attempt());
    write("p%40ss", server.port());
    EXPECT_TRUE(attempt());

    // Somebody enters a new one that is wrong. The two take turns, and never more often than
    // others.
    way.known->setCredential(way.proxy, user(u"new", u"ada"));
    // From here on both passwords are wrong, the entered one and that of the environment.
    right = "other";
    EXPECT_FALSE(attempt());
    EXPECT_FALSE(attempt());
    shown = 0;
    for (int i = 0; i < 20; ++i) {
        host::shiftClocks(3min, 3min);
        EXPECT_FALSE(attempt());
    }
    // For both passwords together within an hour, so a second source doesn't raise the limit.
    EXPECT_LE(shown, 4);
    write("other", server.port());
    // The corrected environment is read anew and used without delay.
    EXPECT_TRUE(attempt());
    // Tests that follow in this process would otherwise find the password.
    unsetenv("https_proxy");
}

// Revocation lists come that way. Whether the proxy gives them out says nothing of the password.
TEST_F(HttpConnector, asksForOtherAddressesWithTheSameLogon) {
    m_credential = user(u"secret");
    std::string offer = "NTLM";
    peers::Server server([&](CTCPSocket& client) {
        Acceptor acceptor;
        for (std::string request; !(request = peers::readHead(client)).empty();) {
            std::string answer = offer == "NTLM" ? acceptor.answer(offer, request) : refused(offer);
            // Holds for both halves of the test: the password itself is never sent.
            EXPECT_FALSE(headerOf(request, "Proxy-Authorization").starts_with("Basic"));
            // The logon is the same as for a tunnel; only the answer to the finished one is
            // replaced. The request names the full address, as a proxy needs it.
            if (answer == granted && request.starts_with("GET http://lists.example/root "))
                answer = "HTTP/1.1 200 OK\r\nContent-Length: 4\r\n\r\nlist";
            peers::send(client, answer);
        }
    });
    const ProxyCandidate way = route(server.port());
    const Tunnel tunnel = connectThroughHttp(way, {10s, &m_abort});
    ASSERT_TRUE(tunnel.socket);
    EXPECT_EQ(tunnel.askProxy("http://lists.example/root"), "list");
    offer = "Basic";  // as an impostor does
    // The logon was accepted with NTLM, and askProxy doesn't switch to the scheme that is now
    // offered.
    EXPECT_THROW(tunnel.askProxy("http://lists.example/root"), std::runtime_error);
    // The failure above hasn't been counted against the password.
    EXPECT_TRUE(way.known->beginLogon(way.proxy));
}

TEST_F(HttpConnector, connectsAgainWhenTheProxyHasClosed) {
    m_credential = user(u"secret");
    // The first closes because HTTP/1.0 does so by default. In the second "Connection: close" has
    // to win over the "Proxy-Connection" behind it.
    const char* const closing[] = {
        "HTTP/1.0 407 No\r\nProxy-Authenticate: Basic\r\n\r\n",
        "HTTP/1.1 407 No\r\nProxy-Authenticate: Basic\r\nConnection: close\r\n"
        "Proxy-Connection: keep-alive\r\n\r\n",
    };
    for (const std::string refusal : closing) {
        std::atomic<int> connections = 0;
        EXPECT_TRUE(connect([&] {
            // Settled once for each connection. The first refuses whatever comes over it and isn't
            // closed by the server, so only a connector that closes it by itself gets its 200.
            return [&, isFirst = connections++ == 0](const std::string&) {
                return isFirst ? refusal : granted;
            };
        })) << refusal;
        EXPECT_EQ(connections, 2) << refusal;
    }
}

TEST_F(HttpConnector, connectsAgainWhenTheProxyClosesWithoutAWord) {
    m_credential = user(u"secret");
    // The connection ends once in the ordinary way and once by a reset, which the connector meets
    // as different errors.
    for (const bool isReset : {false, true}) {
        std::atomic<int> connections = 0;
        peers::Server server([&](CTCPSocket& client) {
            const std::string request = peers::readHead(client);
            if (connections++ == 0) {
                // Nothing in this answer says that the connection will close, so the connector may
                // well send its next request into it.
                peers::send(client, refused("Basic"));
                if (isReset)
                    peers::cutOff(client);
            } else if (request.find(base64Encode("corp\\alice:secret")) != request.npos) {
                peers::send(client, granted);
            }
        });
        EXPECT_TRUE(connectThroughHttp(route(server.port()), {10s, &m_abort}).socket) << isReset;
        // The request that was lost must come again on the second connection with its
        // authorization, or no 200 is sent.
        EXPECT_EQ(connections, 2);
    }
}

TEST_F(HttpConnector, fails) {
    const std::string offer = "HTTP/1.1 407 No\r\nProxy-Authenticate: Basic\r\n";
    // Each answer goes with a part of the line that it must leave in the log. authRequired is true
    // only where a 407 names a scheme, even if nothing can be done with it.
    const struct {
        std::string answer;
        const char* line;
        bool authRequired = false;
    } cases[] = {
        {"FOO\r\n\r\n", "HTTP: Invalid response: FOO"},
        {"HTTP/1.1 99999999999 OK\r\n\r\n", "HTTP: Invalid response: HTTP/1.1 99999999999 OK"},
        {"HTTP/0.9 200\r\n\r\n", "HTTP: Unsupported response: HTTP/0.9 200"},
        {"HTTP/1.1 403 Forbidden\r\n\r\n", "HTTP: Failed response code: 403"},
        {"HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\n", "Invalid proxy!"},
        {"HTTP/1.1 200 OK\r\nContent-Length: many\r\n\r\n", "HTTP: Unable to read content length"},
        {"HTTP/1.1 200 " + std::string(1100, 'x'), "HTTP: Error reading response: -1"},
        {"HTTP/1.1 407 No\r\n\r\n", "without specifying supported methods"},
        {offer + "\r\n", "HTTP: Basic auth: unsupported credentials", true},
        {offer + "Content-Length: 32769\r\n\r\n", "HTTP: Response content more than 32768", true},
        {"", "HTTP: Error reading response: 10060"},  // for ever silent
    };
    for (const auto& test : cases) {
        // The silent proxy gets only 300 ms, as that case has to wait until its time is over.
        EXPECT_FALSE(connect(test.answer, test.answer.empty() ? 300ms : 10s)) << test.line;
        EXPECT_TRUE(m_log.contains(test.line)) << test.line;
        EXPECT_EQ(m_authRequired, test.authRequired) << test.line;
    }
    // The status line counts 15 and each filler 510. After eight fillers that is 4095, just below
    // the limit of 4096, so a ninth is read and takes it to 4605. The empty line is never reached.
    std::string head = "HTTP/1.1 200 OK\r\n";
    while (head.size() < 5000)
        head += "X-Filler: " + std::string(500, 'x') + "\r\n";
    EXPECT_FALSE(connect(head));
    EXPECT_TRUE(m_log.contains("HTTP: Header length exceeded. Aborting"));
}

TEST_F(HttpConnector, leavesAProxyThatNeverStopsTalking) {
    m_credential = user(u"secret");
    // One byte every 20 ms: slow, but never quiet for long. It ends when the connector closes and
    // the write fails.
    const auto trickle = [](CTCPSocket& client) {
        int error = 0;
        while (client.write(CTCPSocket::WaitAll, "x", 1, error) == 1)
            std::this_thread::sleep_for(20ms);
    };
    // The plus turns the lambda into a function pointer, so that both elements have the same type.
    for (void (*const talk)(CTCPSocket&) : {peers::flood, +trickle}) {
        std::atomic<int> connections = 0;
        peers::Server server([&](CTCPSocket& client) {
            peers::readHead(client);
            if (connections++ > 0)
                return peers::send(client, granted);
            // No length is given, so the connector can't know where the body ends.
            peers::send(client, "HTTP/1.1 407 No\r\nProxy-Authenticate: Basic\r\n\r\nWho is it?");
            talk(client);
        });
        // The minute is far more than the second after which the connector gives up on such a
        // body, so it gets its tunnel in good time.
        EXPECT_TRUE(connectThroughHttp(route(server.port()), {1min, &m_abort}).socket);
    }
}

TEST_F(HttpConnector, keepsThePasswordOutOfTheLog) {
    m_credential = user(u"secret");
    // The proxy refuses to the end, so what is logged about a failed logon is looked at as well.
    connect(refused("Basic"));
    EXPECT_FALSE(m_log.contains("secret"));
    // Base64 hides nothing, so this form mustn't appear either.
    EXPECT_FALSE(m_log.contains(base64Encode("corp\\alice:secret")));
}

}  // namespace
}  // namespace net
