/*
 * Checks how routes and script addresses are gathered from the settings of a simulated machine,
 * and what running the scripts adds to them. The fixture holds that machine, a network without
 * answers and a small HTTP server on the loopback, whose paths stand for good and bad scripts.
 * Tests of scripts fill a GatheredRoutes, run resolveProxyScripts over it and compare what the
 * callback got in the order in which it came, so that order is part of what they demand.
 */
#include "net/proxy_gathering.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include "config/site_settings.h"
#include "config/testing.h"
#include "host/registry.h"
#include "host/test_network.h"
#include "peers/server.h"

using namespace std::chrono_literals;
using net::ProxyServer;
using net::Trust;

namespace {

using Texts = std::vector<std::string>;

// Leaves out a route's trust and network, so equal texts don't prove equal trust. Tests that care
// for it collect the trust themselves.
Texts describe(const std::vector<ProxyCandidate>& routes) {
    Texts texts;
    for (const ProxyCandidate& route : routes)
        texts.push_back(route.proxy.ToURI() + " > " + route.destination.ToString());
    return texts;
}

class Gathering : public testing::Test {
protected:
    static void enter(const std::string& software, const std::string& name,
                      const std::string& text) {
        host::RegistryKey::open(host::Hive::CurrentUser,
                                software + R"(\Microsoft\Windows\CurrentVersion\Internet Settings)",
                                host::Open::Create)
            ->setValue(name, {1, text});
    }

    void moveTo(const std::string& address) {
        m_machine.set({{"interfaces", {{{"name", "eth0"}, {"addresses", {address}}}}}});
    }

    std::string urlOf(const std::string& path) const {
        return "http://127.0.0.1:" + std::to_string(m_server.port()) + "/" + path;
    }
    // One route is known from the start, known:1 to a.example. A script that names it for that
    // destination yields nothing new, while for b.example it does.
    Texts resolve(const Texts& paths, size_t enough = 100) const {
        GatheredRoutes gathered;
        gathered.routes = {
            {ProxyServer::FromString("known:1"), {"a.example", 443}, nullptr, Trust::Always}};
        for (const std::string& path : paths)
            gathered.pacUrls.push_back({urlOf(path)});
        return run(gathered, enough);
    }
    // Ends after so many routes.
    static Texts run(const GatheredRoutes& gathered, size_t enough = 100) {
        // The callback runs on the scripts' thread. It may use these locals because
        // resolveProxyScripts returns only when that thread has ended or cancel() has taken the
        // callback away, under the same lock that is held while it is called.
        std::vector<ProxyCandidate> found;
        host::AbortFlag abort = enough == 0;
        resolveProxyScripts({{"a.example", 443}, {"b.example", 443}}, gathered, {-1ms, &abort},
                            [&](const ProxyCandidate& route) {
                                found.push_back(route);
                                // This only tells the waiting thread to stop. A route found before
                                // that one has called cancel() is still added, so a test passes
                                // the number that the scripts give before one hangs.
                                abort = found.size() >= enough;
                            });
        return describe(found);
    }

    static void serve(CTCPSocket& client) {
        const std::string head = peers::readHead(client);
        // In "GET /good HTTP/1.1" the path starts at 5 and the next space is at 9, so four
        // characters remain: "good".
        const std::string path = head.substr(5, head.find(' ', 5) - 5);
        const bool canReadChunks = head.find("HTTP/1.1") != head.npos;
        const std::string ok = std::string("HTTP/1.1 200 OK\r\n") +
                               (canReadChunks ? "Transfer-Encoding: chunked\r\n\r\n" : "\r\n");
        // What the function returns matters: nothing at all, as with "direct", becomes a direct
        // route, but a number, as "half" returns for b.example, counts as a failure and ends the
        // questions to that script.
        if (path == "good")
            peers::send(client, ok + "// f\xfcr alle\n"  // not UTF-8
                                     "function FindProxyForURL(url, host) { return 'PROXY known:1; "
                                     "PROXY ' + host[0] + '; SOCKS ' + url.split(':')[0]; }");
        else if (path == "many")
            peers::send(client,
                        ok + "function FindProxyForURL(url, host) { var all = ''; for (var i = 1; "
                             "i < 500; ++i) all += 'PROXY x:' + i + ';'; return all; }");
        else if (path == "direct")
            peers::send(client, ok + "function FindProxyForURL() {}");
        else if (path == "half")
            peers::send(
                client,
                ok + "function FindProxyForURL(u, h) { return h[0] == 'a' ? 'PROXY a' : 1; }");
        else if (path == "moved")
            peers::send(client, "HTTP/1.1 302 Found\r\nLocation: /direct\r\n\r\n");
        else if (path == "loop")
            peers::send(client, ok + "for (;;) {}");
        else if (path == "logon")
            peers::send(client, "HTTP/1.1 401 Who?\r\nContent-Length: 0\r\n\r\n");
        else if (path == "endless") {
            // A proper head goes first, so that it is the script itself that doesn't end.
            peers::send(client, ok);
            peers::flood(client);
        } else if (path == "silent")
            peers::stall(client);
        else
            peers::send(client, "nonsense");
    }

    const Texts m_direct = {"direct:// > a.example:443", "direct:// > b.example:443"};
    host::TestHost m_machine;
    host::TestNetwork m_network;  // has no address that anybody could ask
    // Declared last and so destroyed first, before the simulated host and network.
    peers::Server m_server{serve};
};

TEST_F(Gathering, asksThoseWhoMayKnow) {
    enter("Software", "AutoConfigURL", "http://pac/");
    enter("Software", "ProxyEnable", "1");
    enter("Software", "ProxyServer", "http=p:1;https=q:2");
    enter("Software", "ProxyOverride", "x;*.Example.com");
    m_machine.set({{"elevated", false},
                   {"consoleSession", 2},
                   {"sessions", {{{"id", 2}, {"user", "root"}}}}});
    const std::vector<net::HostPortPair> destinations = {{"WWW.example.com", 443}, {"other", 443}};
    m_machine.system("/etc/environment", "https_proxy=m:3\nno_proxy=.example.com\n");
    Texts routes = {"direct:// > WWW.example.com:443", "p:1 > other:443", "q:2 > other:443",
                    "m:3 > other:443", "direct:// > other:443"};

    // Run by root, the current user's settings count as an administrator's, and their script may
    // log on.
    const bool isAdministrator = geteuid() == 0;
    GatheredRoutes asUser;
    GetProxyConfig(destinations, asUser);
    EXPECT_EQ(describe(asUser.routes), routes);
    EXPECT_EQ(asUser.pacUrls, (std::vector<ProxyScript>{{"http://pac/", isAdministrator}}));
    EXPECT_FALSE(asUser.autoDetect);

    m_machine.set({{"elevated", true}});
    // An elevated process asks the machine before the users. This turns p:1, q:2, m:3 into m:3,
    // p:1, q:2 and leaves both direct routes in place.
    std::ranges::rotate(routes.begin() + 1, routes.begin() + 3, routes.end() - 1);
    host::RegistryKey::open(host::Hive::LocalMachine,
                            R"(Software\Microsoft\Windows\CurrentVersion\Internet Settings)",
                            host::Open::Create)
        ->setValue("AutoConfigURL", {1, "http://members/"});
    GatheredRoutes asService;
    // GetProxyConfig adds to what is there and finds this direct route again. It must still come
    // out once.
    asService.routes = {{{ProxyServer::Direct, {}}, destinations[0], nullptr}};
    GetProxyConfig(destinations, asService);
    EXPECT_EQ(describe(asService.routes), routes);
    EXPECT_EQ(asService.pacUrls, (std::vector<ProxyScript>{{"http://members/", true},
                                                           {"http://pac/", isAdministrator}}));
    // readConfigs() clears the machine's autoDetect for a plain user only.
    EXPECT_TRUE(asService.autoDetect);
}

// Ten routes are shared out among the scripts. Of "many" and "direct", the first may name 10 / 2 =
// 5: it gives x:1 to x:5 and is cut off at x:6, before b.example is asked about. The other five
// are left for "direct", which needs two.
TEST_F(Gathering, runsScripts) {
    // The https question is asked first and yields a:80 and the SOCKS server "https"; the http
    // question then adds only the server "http", as a:80 is known by now. That makes three for
    // a.example and, with known:1, four for b.example.
    const Texts good = {"a:80 > a.example:443",
                        "socks4://https:1080 > a.example:443",
                        "socks4://http:1080 > a.example:443",
                        "known:1 > b.example:443",
                        "b:80 > b.example:443",
                        "socks4://https:1080 > b.example:443",
                        "socks4://http:1080 > b.example:443"};
    EXPECT_EQ(resolve({"good"}), good);
    // The second "half" names a:80 again, which is dropped as known.
    EXPECT_EQ(resolve({"half", "direct", "half"}),
              (Texts{"a:80 > a.example:443", m_direct[0], m_direct[1]}));
    EXPECT_EQ(resolve({"moved"}), m_direct);
    // Bad ones don't harm the others.
    EXPECT_EQ(resolve({"many", "direct"}),
              (Texts{"x:1 > a.example:443", "x:2 > a.example:443", "x:3 > a.example:443",
                     "x:4 > a.example:443", "x:5 > a.example:443", m_direct[0], m_direct[1]}));
    // Scripts that name nothing use up no share. "good" is the last one and still has all ten,
    // more than its seven.
    EXPECT_EQ(resolve({"nonsense", "logon", "endless", "loop", "good"}), good);
    EXPECT_EQ(resolve({}), Texts());
}

// A script with Trust::None doesn't keep the network from being asked. The network's own script
// runs first and gives a:80, then fails for b.example; the user's script adds the direct routes
// after it.
TEST_F(Gathering, asksTheNetworkWhateverUsersHaveEntered) {
    moveTo("10.0.0.5/24");
    m_machine.system("/run/NetworkManager/devices/2",
                     "[dhcp4]\ndhcp4.ip_address=10.0.0.5\ndhcp4.wpad=" + urlOf("half") + "\n");
    GatheredRoutes gathered{.pacUrls = {{urlOf("direct"), false, Trust::None}}, .autoDetect = true};
    EXPECT_EQ(run(gathered), (Texts{"a:80 > a.example:443", m_direct[0], m_direct[1]}));
    // Here the trust is the default, Always, which is how an administrator's script counts. The
    // network isn't asked at all, so a:80 is missing.
    gathered.pacUrls = {{urlOf("direct")}};
    EXPECT_EQ(run(gathered), m_direct);
}

// A stranger may have answered for the server of a script that came without TLS.
TEST_F(Gathering, trustsAScriptEverywhereOnlyWhenItsServerHasShownWhoItIs) {
    const host::TestCertificates certificates(m_machine);
    certificates.make("root", "/CN=Root", {"basicConstraints=critical,CA:TRUE"});
    // The name has to be the one in secureUrl, or the TLS handshake fails before a script is read.
    certificates.make("server", "/CN=Server", {"subjectAltName=DNS:localhost"}, "root");
    TestSite site;
    site.trust({certificates.der("root")});
    peers::Server secure([&](CTCPSocket& client) {
        const auto socket = peers::startTLS(client, peers::identity(certificates, "server"));
        if (peers::readHead(*socket).find("/away") == std::string::npos)
            peers::send(*socket,
                        "HTTP/1.1 200 OK\r\n\r\nfunction FindProxyForURL() { return "
                        "'PROXY named:1'; }");
        else
            peers::send(*socket, "HTTP/1.1 302 Found\r\nLocation: " + urlOf("direct") + "\r\n\r\n");
    });
    const std::string secureUrl = "https://localhost:" + std::to_string(secure.port());
    // The second case begins with TLS but is sent on to plain HTTP, and that alone lowers the
    // trust to Here.
    const std::pair<std::string, Trust> cases[] = {
        {secureUrl + "/", Trust::Always},
        {secureUrl + "/away", Trust::Here},
        {urlOf("direct"), Trust::Here},
    };
    // Here lasts only while the machine is in the network noted at the start of the run, so the
    // address is set before and then left alone.
    moveTo("10.0.0.5/24");
    for (const auto& [url, trust] : cases) {
        std::vector<Trust> found;
        resolveProxyScripts({{"a.example", 443}}, {.pacUrls = {{url}}}, {},
                            [&](const ProxyCandidate& route) { found.push_back(route.trust); });
        // Exactly one route is expected: the script is asked for https and for http, but the
        // second answer is the same and is dropped.
        EXPECT_EQ(found, std::vector{trust}) << url;
    }
}

TEST_F(Gathering, trustsNoScriptThatMayBeOfAnotherNetwork) {
    moveTo("10.0.0.5/24");
    const peers::Server server([&](CTCPSocket& client) {
        peers::readHead(client);
        // The run has noted its network before fetching the script, so by the time the answer is
        // read the two differ, and Here becomes Elsewhere.
        moveTo("192.168.0.5/24");
        peers::send(client, "HTTP/1.1 200 OK\r\n\r\nfunction FindProxyForURL() {}");
    });
    const std::string url = "http://127.0.0.1:" + std::to_string(server.port());
    std::vector<Trust> found;
    resolveProxyScripts({{"a.example", 443}}, {.pacUrls = {{url}}}, {},
                        [&](const ProxyCandidate& route) { found.push_back(route.trust); });
    EXPECT_EQ(found, std::vector{Trust::Elsewhere});
}

TEST_F(Gathering, tellsWhatOneScriptSaysBeforeTheNextHasAnswered) {
    for (const std::string path : {"silent", "loop"}) {
        EXPECT_EQ(resolve({"direct", path}, 2), m_direct);
        // The flag is set before the start, so the run is cancelled at once and the call must come
        // back although the script never answers.
        EXPECT_EQ(resolve({path}, 0), Texts());
    }
    // A busy machine takes a moment to end the last one.
    EXPECT_FALSE(host::waitUntil({{10s}}, [](auto) {
        std::this_thread::sleep_for(10ms);
        // An abandoned run must not leave a child process behind.
        return host::childrenOf(getpid()).empty();
    }));
}

}  // namespace
