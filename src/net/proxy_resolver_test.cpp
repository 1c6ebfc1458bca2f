#include "net/proxy_resolver.h"

#include <gtest/gtest.h>

#include "host/logon/test_ntlm.h"
#include "log/config.h"
#include "net/gss/sspi_manager.h"
#include "peers/server.h"
#include "platform/base64.h"

namespace net {
namespace {

const std::string script = "function FindProxyForURL() { return 'PROXY found:1'; }";

class Resolver : public testing::Test {
protected:
    // The first proxy that the script names.
    std::string resolve(const std::string& url, bool mayLogOn = false) {
        ProxyResolver resolver(m_abort);
        resolver.SetPacURL(url, mayLogOn);
        const auto proxies = resolver.GetProxyForURL("https", {"appliance.example", 443});
        return proxies && !proxies->empty() ? proxies->front().ToURI() : "";
    }
    static std::string urlOf(const peers::Server& server) {
        return "http://127.0.0.1:" + std::to_string(server.port()) + "/wpad.dat";
    }

    host::TestHost m_machine;
    const host::TestNtlm m_ntlm{m_machine};  // whose user is also the one that runs this process
    const host::AbortFlag m_abort = false;
};

const std::string wantsLogon = "HTTP/1.1 401 Who?\r\nContent-Length: 4\r\n";

// Has the script for those who log on.
void serveMembers(CTCPSocket& client, const std::string& scheme, const std::string& offers) {
    // "Negotiate" may be plain NTLM, too.
    const auto server =
        GSS::SSPIManager().createCredential(GSS::AcceptOnly, nullptr, GSS::mechSPNEGO());
    server->add({}, GSS::mechNTLM(), GSS::AcceptOnly);
    GSS::SSPIContext logon(server);
    const std::string words = "Authorization: " + scheme + " ";
    for (std::string head; !(head = peers::readHead(client)).empty();) {
        const size_t at = head.find(words);
        if (at == head.npos) {
            peers::send(client, wantsLogon + offers + "\r\nWho?");
            if (offers.find("close") != offers.npos)
                return;
            continue;
        }
        const size_t start = at + words.size();
        const std::string challenge = base64Encode(
            logon.acceptSecContext(base64Decode(head.substr(start, head.find('\n', at) - start))));
        if (logon.isEstablished())
            return peers::send(client, "HTTP/1.1 200 OK\r\n\r\n" + script);
        peers::send(client,
                    wantsLogon + "WWW-Authenticate: " + scheme + " " + challenge + "\r\n\r\nWho?");
    }
}

TEST_F(Resolver, logsOnWhereTheScriptIsForMembers) {
    const std::string negotiate = "WWW-Authenticate: Negotiate\r\n",
                      ntlm = "WWW-Authenticate: NTLM\r\n", basic = "WWW-Authenticate: Basic\r\n";
    const struct {
        std::string scheme, offers, found;
        int connections;
    } cases[] = {
        {"Negotiate", negotiate + ntlm, "found:1", 1},
        {"NTLM", ntlm + basic, "found:1", 1},
        {"NTLM", ntlm + "Connection: close\r\n", "found:1", 2},
        {"Basic", basic, "", 1},
    };
    for (const auto& test : cases) {
        std::atomic<int> connections = 0;
        peers::Server server([&](CTCPSocket& client) {
            ++connections;
            serveMembers(client, test.scheme, test.offers);
        });
        EXPECT_EQ(resolve(urlOf(server), true), test.found) << test.offers;
        EXPECT_EQ(connections, test.connections) << test.offers;
    }
}

TEST_F(Resolver, asksAsBrowsersDo) {
    peers::Server server([](CTCPSocket& client) {
        peers::readHead(client);
        peers::send(client,
                    "HTTP/1.1 200 OK\r\n\r\nfunction FindProxyForURL(url, host) "
                    "{ return 'PROXY ' + (url + host).replace(/[^A-Za-z0-9.]/g, '-'); }");
    });
    net::ProxyResolver resolver(m_abort);
    resolver.SetPacURL(urlOf(server));
    const struct {
        std::string scheme;
        HostPortPair destination;
        std::string path, told;
    } cases[] = {
        {"https", {"A.Example", 443}, "", "https---a.example-a.example"},
        {"HTTPS", {"a.example", 8443}, "/P", "https---a.example-8443-Pa.example"},
        {"http", {"a.example", 80}, "", "http---a.example-a.example"},
        {"http", {"a.example", 443}, "", "http---a.example-443-a.example"},
        {"https", {"fd00::1", 443}, "", "https----fd00--1--fd00--1"},
    };
    for (const auto& test : cases) {
        const auto proxies = resolver.GetProxyForURL(test.scheme, test.destination, test.path);
        ASSERT_TRUE(proxies && !proxies->empty()) << test.told;
        EXPECT_EQ(proxies->at(0).hostPort.host(), test.told);
    }
    EXPECT_FALSE(resolver.GetProxyForURL("ftp", {"a.example", 21}));
}

TEST_F(Resolver, tellsNobodyElseWhoWeAre) {
    std::atomic<int> logons = 0;
    peers::Server members([&](CTCPSocket& client) {
        for (std::string head; !(head = peers::readHead(client)).empty();) {
            logons += head.find("Authorization") != head.npos;
            peers::send(client, wantsLogon + "WWW-Authenticate: NTLM\r\n\r\nWho?");
        }
    });
    const std::string port = std::to_string(members.port());
    const auto redirectTo = [&](const std::string& host) {
        return [url = "http://" + host + ":" + port + "/"](CTCPSocket& client) {
            peers::readHead(client);
            peers::send(client,
                        "HTTP/1.1 302 Found\r\nLocation: " + url + "\r\nContent-Length: 0\r\n\r\n");
        };
    };
    peers::Server here(redirectTo("127.0.0.1")), elsewhere(redirectTo("localhost"));
    const struct {
        const peers::Server& server;
        bool mayLogOn, isToldWho;
    } cases[] = {
        {members, true, true}, {members, false, false},  {here, true, true},
        {here, false, false},  {elsewhere, true, false},
    };
    for (const auto& test : cases) {
        logons = 0;
        EXPECT_EQ(resolve(urlOf(test.server), test.mayLogOn), "");
        EXPECT_EQ(logons > 0, test.isToldWho) << &test - cases;
    }
}

TEST_F(Resolver, logsOnlyTheBeginningOfWhatItIsTold) {
    const std::string endless(300'000, 'x');
    const std::string answers[] = {
        "HTTP/1.1 302 " + endless + "\r\nLocation: http://" + endless + "/\r\n" + endless +
            ": 1\r\nServer: " + endless + "\r\nContent-Length: 0\r\n\r\n",
        "HTTP/1.1 200 OK\r\n\r\nfunction FindProxyForURL() { return 'PROXY ' + "
        "Array(4000).join('/'); }",
    };
    for (const std::string& answer : answers) {
        peers::Server server([&](CTCPSocket& client) {
            peers::readHead(client);
            peers::send(client, answer);
        });
        const tavlo::Capture http(tavlo::Category::SOCK_HTTP), proxy(tavlo::Category::SOCK_PROXY),
            socket(tavlo::Category::SOCK);
        resolve(urlOf(server));
        EXPECT_FALSE(proxy.texts().empty());
        for (const tavlo::Capture* log : {&http, &proxy, &socket}) {
            for (const std::string& line : log->texts())
                EXPECT_LT(line.size(), 2500u) << line.substr(0, 100);
        }
    }
}

TEST_F(Resolver, findsTheScriptOfTheNetwork) {
    peers::Server server([](CTCPSocket& client) {
        peers::readHead(client);
        peers::send(client, "HTTP/1.1 200 OK\r\n\r\n" + script);
    });
    m_machine.set({{"interfaces", {{{"name", "eth0"}, {"addresses", {"10.0.0.5/24"}}}}}});
    m_machine.system("/run/NetworkManager/devices/2",
                     "[dhcp4]\ndhcp4.ip_address=10.0.0.5\ndhcp4.wpad=" + urlOf(server) + "\n");
    EXPECT_EQ(resolve(""), "found:1");
}

}  // namespace
}  // namespace net
