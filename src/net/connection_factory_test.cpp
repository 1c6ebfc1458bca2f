#include "host/clock.h"
#include "net/fennor_connection_factory.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <fstream>
#include <thread>

#include "config/ini_file_config_db.h"
#include "config/registry_config_db.h"
#include "config/testing.h"
#include "host/registry.h"
#include "host/test_logons.h"
#include "host/testing.h"
#include "host/user.h"
#include "peers/server.h"
#include "platform/base64.h"
#include "runtime/clocks.h"
#include "runtime/thread.h"
#include "security/secure_text.h"
#include "security/username_password_credential.h"
#include "text/strings.h"

using namespace std::chrono_literals;
using net::ProxyServer;
using nlohmann::json;

namespace {

const std::string protocol = "tolvane support desk harlen client full thin";

// The program of tests/appliance, with a certificate for "localhost" and "appliance.invalid".
class Appliance {
public:
    explicit Appliance(const host::TestHost& machine) : m_events(machine.path() + "events") {
        const std::string command = "exec python3 \"" + host::sourceFile("tests/appliance") +
                                    "\" --json --names localhost appliance.invalid " +
                                    "--certificates " + machine.path() + " >" + m_events;
        m_commands = popen(command.c_str(), "we");
        m_port = waitFor("listening").at("port");
    }
    ~Appliance() { pclose(m_commands); }

    uint16_t port() const { return m_port; }

    void command(const json& command) const {
        fprintf(m_commands, "%s\n", command.dump().c_str());
        fflush(m_commands);
    }

    // The first event of the kind.
    json waitFor(const std::string& event) const {
        while (true) {
            std::ifstream events(m_events);
            for (std::string line; std::getline(events, line) && !events.eof();) {
                if (json found = json::parse(line); found.at("event") == event)
                    return found;
            }
            std::this_thread::sleep_for(10ms);
        }
    }

private:
    std::string m_events;
    FILE* m_commands;
    uint16_t m_port;
};

class FakeGUI : public ProxyGUI {
public:
    std::shared_ptr<ICredential> getCredentials(const std::string& proxy,
                                                const host::Wait&) override {
        ++questions;
        asked.push_back(proxy);
        std::string text = password;
        return text.empty() ? nullptr
                            : std::make_shared<UsernamePasswordCredential>(
                                  u"ada", secureUtf8ToWide(text.data(), text.size()));
    }

    std::string password;
    int questions = 0;
    std::vector<std::string> asked;
};

class Factory : public testing::Test {
protected:
    Factory() {
        m_site.trust({m_certificates.der("authority")});
        m_site.set("HOSTS", "no port/localhost:" + std::to_string(m_appliance.port()));
        m_factory.setAllowAutoProxy(false);
    }

    std::unique_ptr<CTCPSocket> connect(const std::string& host = "localhost") {
        return m_factory
            .connectApp({host + ":" + std::to_string(m_appliance.port())}, protocol,
                        {.timeout = 100})
            .socket;
    }
    void setProxy(const std::string& proxy) {
        m_factory.migrateDeployTimeProxyCredentials({ProxyServer::FromString(proxy), "", ""});
    }

    host::TestHost m_machine;
    const Appliance m_appliance{m_machine};
    const host::TestCertificates m_certificates{m_machine};
    TestSite m_site{{"COMPANY", "acme"}};
    CINIFileConfigDB m_store{m_machine.path() + "proxy.ini"};
    FakeGUI m_gui;
    CFennorConnectionFactory m_factory{m_store, &m_gui, 's'};
};

// Wants to know the password of ada, and notes what it is told.
class WatchedProxy {
public:
    explicit WatchedProxy(uint16_t appliance) : m_appliance(appliance) {}

    std::string address() const { return "127.0.0.1:" + std::to_string(m_server.port()); }

    std::atomic<int> logons = 0;

private:
    void serve(CTCPSocket& client) {
        const std::string logon = "Basic " + base64Encode("ada:secret");
        std::string head;
        while ((head = peers::readHead(client)).find(logon) == head.npos) {
            if (head.empty())
                return;
            logons += head.find("Proxy-Authorization") != head.npos;
            peers::send(client,
                        "HTTP/1.1 407 Who?\r\nProxy-Authenticate: Basic realm=x\r\n"
                        "Content-Length: 0\r\n\r\n");
        }
        ++logons;
        peers::send(client, "HTTP/1.1 200 OK\r\n\r\n");
        peers::relay(client, m_appliance);
    }

    const uint16_t m_appliance;
    peers::Server m_server{[this](CTCPSocket& client) { serve(client); }};
};

// Lets everybody through, and counts them.
class OpenProxy {
public:
    explicit OpenProxy(uint16_t appliance) : m_appliance(appliance) {}

    std::string address() const { return "127.0.0.1:" + std::to_string(m_server.port()); }

    std::atomic<int> uses = 0;

private:
    void serve(CTCPSocket& client) {
        ++uses;
        peers::readHead(client);
        peers::send(client, "HTTP/1.1 200 OK\r\n\r\n");
        peers::relay(client, m_appliance);
    }

    const uint16_t m_appliance;
    peers::Server m_server{[this](CTCPSocket& client) { serve(client); }};
};

TEST_F(Factory, connectsDirectly) {
    m_appliance.command({{"on", "upgrade"}, {"do", {{{"answer", 101}}, {{"raw", "7468696e"}}}}});
    const auto socket = m_factory.connectApp(protocol, {.timeout = 100}).socket;
    ASSERT_TRUE(socket);
    char bytes[4];
    int error;
    EXPECT_EQ(socket->read(CTCPSocket::WaitAll, bytes, sizeof bytes, error), 4);
    EXPECT_EQ(std::string_view(bytes, 4), "thin");
    const json seen = m_appliance.waitFor("upgrade");
    EXPECT_EQ(seen.at("host"), "localhost");
    EXPECT_EQ(seen.at("company"), "acme");
    EXPECT_EQ(m_factory.getLastGoodProxy()->proxy.scheme, ProxyServer::Direct);
}

TEST_F(Factory, tellsWhenTheApplianceIsBusy) {
    m_appliance.command({{"on", "upgrade"}, {"do", {{{"answer", 503}}}}});
    const ConnectionResult result = m_factory.connectApp(protocol, {.timeout = 100});
    EXPECT_FALSE(result.socket);
    EXPECT_TRUE(result.isBusy);
}

// Of a dead proxy and of the direct way it says what came furthest.
TEST_F(Factory, tellsWhyThereIsNoConnection) {
    setProxy("http://ada:secret@127.0.0.1:1");
    const std::string port = ":" + std::to_string(m_appliance.port());
    m_appliance.command({{"on", "upgrade"}, {"do", {{{"answer", 404}}}}});
    const std::pair<std::string, std::string> cases[] = {
        {"localhost" + port,
         "it answers 404, so it isn't the appliance or doesn't know the company"},
        {"127.0.0.1" + port, "its certificate is for another name (issuer: "},
        {"localhost:1", "nothing listens there"},
        {"nowhere.invalid:1", "DNS doesn't "},  // know it, or answer without a network
    };
    for (const auto& [host, reason] : cases) {
        const std::string trouble =
            m_factory.connectApp({host}, protocol, {.timeout = 100}).trouble;
        EXPECT_TRUE(trouble.starts_with(host + ": " + reason)) << trouble;
    }
    EXPECT_EQ(m_factory.connectApp({"localhost"}, protocol, {.timeout = 100}).trouble,
              "HOSTS has no host with a port");

    m_factory.setAllowAutoProxy(true);
    const WatchedProxy proxy(m_appliance.port());
    setProxy(proxy.address());
    m_gui.password = "wrong";
    EXPECT_EQ(m_factory.connectApp({"nowhere.invalid:1"}, protocol, {.timeout = 100}).trouble,
              "the proxy " + proxy.address() + " doesn't let us log on");
}

TEST_F(Factory, reachesAHostThatOnlyTheProxyKnows) {
    std::string request(27, ' ');
    peers::Server proxy([&](CTCPSocket& client) {
        int error;
        client.read(CTCPSocket::WaitAll, request.data(), int(request.size()), error);
        peers::send(client, {"\0\x5A......", 8});
        peers::relay(client, m_appliance.port());
    });
    EXPECT_FALSE(connect("appliance.invalid"));
    setProxy("socks4://127.0.0.1:" + std::to_string(proxy.port()));
    EXPECT_TRUE(connect("appliance.invalid"));
    EXPECT_TRUE(request.ends_with(std::string("\0appliance.invalid\0", 19)));
}

TEST_F(Factory, losesOneRoutesTimeToASilentProxy) {
    std::atomic<bool> isAsked = false;
    peers::Server proxy([&](CTCPSocket& client) {
        isAsked = true;
        isAsked.notify_all();
        peers::stall(client);
    });
    setProxy("socks4://127.0.0.1:" + std::to_string(proxy.port()));
    std::thread clock([&] {
        isAsked.wait(false);
        std::this_thread::sleep_for(500ms);
        host::shiftClocks(0s, 36s);
    });
    EXPECT_TRUE(connect());
    clock.join();
}

// Directly and through a proxy, which has no answer either then.
TEST_F(Factory, keepsToItsHostsOrderButWaitsForNoneThatIsSilent) {
    std::atomic<bool> isSilent;
    std::atomic<int> uses = 0;
    peers::Server first([&](CTCPSocket& client) {
        ++uses;
        if (isSilent)
            peers::stall(client);
        else
            peers::relay(client, m_appliance.port());
    });
    peers::Server proxy([&](CTCPSocket& client) {
        const std::string head = peers::readHead(client);
        const bool isForFirst = head.find(":" + std::to_string(first.port())) != head.npos;
        if (isForFirst && isSilent)
            return peers::stall(client);
        peers::send(client, "HTTP/1.1 200 OK\r\n\r\n");
        peers::relay(client, isForFirst ? first.port() : m_appliance.port());
    });
    const CConnectionFactory::Hosts hosts = {"localhost:" + std::to_string(first.port()),
                                             "localhost:" + std::to_string(m_appliance.port())};
    for (const bool isProxied : {false, true}) {
        if (isProxied)
            setProxy("127.0.0.1:" + std::to_string(proxy.port()));
        for (const bool wasSilent : {false, true, false}) {
            isSilent = wasSilent;
            uses = 0;
            const auto start = std::chrono::steady_clock::now();
            EXPECT_TRUE(m_factory.connectHTTP(hosts, true, 100));
            EXPECT_LT(std::chrono::steady_clock::now() - start, 20s);
            EXPECT_EQ(uses, isProxied && wasSilent ? 0 : 1);
        }
    }
}

TEST_F(Factory, hasPagesFromItsNodeWhileTheHostsAreDown) {
    m_site.set("HOSTS", "localhost:1");
    EXPECT_FALSE(m_factory.connectHTTP(true, 100));
    EXPECT_TRUE(connect());
    EXPECT_TRUE(m_factory.connectHTTP(true, 100));
}

TEST_F(Factory, detectsWithoutWaitingForASilentProxy) {
    peers::Server proxy(peers::stall);
    setProxy("socks4://127.0.0.1:" + std::to_string(proxy.port()));
    peers::Server appliance([&](CTCPSocket& client) {
        const auto secure = peers::startTLS(client, peers::identity(m_certificates, "server"));
        const std::string head = peers::readHead(*secure);
        peers::send(*secure,
                    "HTTP/1.1 204 Fine\r\n" + head.substr(head.find("X-Request-Id")) + "\r\n");
    });
    m_site.set("HOSTS", "localhost:" + std::to_string(appliance.port()));
    EXPECT_TRUE(m_factory.detectProxy(100, false));
    EXPECT_EQ(m_factory.getLastGoodProxy()->proxy.scheme, ProxyServer::Direct);
}

TEST_F(Factory, asksOnceForTheProxysPassword) {
    const WatchedProxy proxy(m_appliance.port());
    setProxy(proxy.address());

    const CConnectionFactory::Hosts hosts = {"appliance.invalid:" +
                                             std::to_string(m_appliance.port())};
    const struct {
        const char* password;
        bool mayAsk;
        bool isConnected;
        int questions;
    } cases[] = {
        {"", true, false, 1},      {"wrong", true, false, 1}, {"secret", false, false, 0},
        {"secret", true, true, 1}, {"", true, true, 0},  // it has been kept
    };
    for (const auto& test : cases) {
        m_gui.password = test.password;
        m_gui.questions = 0;
        const auto socket = m_factory.connectHTTP(hosts, true, 100, test.mayAsk);
        EXPECT_EQ(socket != nullptr, test.isConnected) << test.password;
        EXPECT_EQ(m_gui.questions, test.questions) << test.password;
    }
}

TEST_F(Factory, givesAPasswordOnlyToTheProxyThatItWasAskedFor) {
    const WatchedProxy ours(m_appliance.port()), foreign(m_appliance.port());
    setProxy(ours.address());
    const std::string host = "appliance.invalid:" + std::to_string(m_appliance.port());
    m_store.setValue("Proxy", "PROXY " + foreign.address(), "Proxy\\" + host + "\\Detected\\1");
    m_gui.password = "wrong";
    EXPECT_FALSE(m_factory.connectHTTP({host}, true, 100));
    m_gui.password = "secret";
    EXPECT_TRUE(m_factory.connectHTTP({host}, true, 100));
    EXPECT_EQ(m_gui.asked, std::vector(2, ours.address()));
    EXPECT_EQ(ours.logons, 2);
    EXPECT_EQ(foreign.logons, 0);

    // It is good for the other hosts, too, and nobody else has to name the proxy.
    m_store.deleteSection("Proxy\\Manual");
    m_appliance.command({{"on", "ping"}, {"do", {{{"answer", 204}}}}});
    const std::string other = "localhost:" + std::to_string(m_appliance.port());
    EXPECT_TRUE(m_factory.proxyDetect({other}, 100, false, false));
    EXPECT_EQ(foreign.logons, 0);
}

TEST_F(Factory, triesAProxyLastThatLetsNothingThrough) {
    const WatchedProxy proxy(m_appliance.port());
    m_factory.migrateDeployTimeProxyCredentials(
        {ProxyServer::FromString(proxy.address()), "ada", "secret"});
    const std::string host = "localhost:" + std::to_string(m_appliance.port());
    const auto usesProxy = [&] {
        const int before = proxy.logons;
        EXPECT_TRUE(m_factory.connectApp({host}, protocol, {.timeout = 100}).socket);
        return proxy.logons > before;
    };
    EXPECT_TRUE(usesProxy());
    EXPECT_TRUE(m_factory.judgeConnection(host, "127.0.0.1", false));
    EXPECT_FALSE(usesProxy());
    // Nor is the direct way of use, and then there is none left.
    EXPECT_FALSE(m_factory.judgeConnection(host, "127.0.0.1", false));
    m_factory.judgeConnection(host, "127.0.0.1", true);
    EXPECT_FALSE(usesProxy());
}

// One that cuts each connection soon after the log-in would otherwise be taken again and again.
TEST_F(Factory, looksForAnotherWayThanAProxyOfNoUse) {
    OpenProxy proxy(m_appliance.port()), other(m_appliance.port());
    setProxy(proxy.address());
    m_factory.setAllowAutoProxy(true);
    m_machine.set({{"elevated", true}});
    const std::string host = "appliance.invalid:" + std::to_string(m_appliance.port());
    const auto connects = [&] {
        return m_factory.connectApp({host}, protocol, {.timeout = 100}).socket != nullptr;
    };
    EXPECT_TRUE(connects());
    EXPECT_EQ(other.uses, 0);
    setenv("https_proxy", other.address().c_str(), true);
    proxy.uses = 0;
    EXPECT_TRUE(m_factory.judgeConnection(host, "127.0.0.1", false));
    EXPECT_TRUE(connects());
    EXPECT_EQ(proxy.uses, 0);
    unsetenv("https_proxy");
}

// Though it has searched a moment ago.
TEST_F(Factory, searchesAgainWhenTheLastProxyIsDead) {
    m_factory.setAllowAutoProxy(true);
    m_machine.set(
        {{"elevated", true}, {"interfaces", {{{"name", "eth0"}, {"addresses", {"10.0.0.5/24"}}}}}});
    std::optional<OpenProxy> proxy(m_appliance.port());
    const OpenProxy other(m_appliance.port());
    setenv("https_proxy", proxy->address().c_str(), true);
    EXPECT_TRUE(connect("appliance.invalid"));
    setenv("https_proxy", other.address().c_str(), true);
    proxy.reset();
    EXPECT_TRUE(connect("appliance.invalid"));
    unsetenv("https_proxy");
}

// What any user can enter must neither win over the direct way nor reach a job that runs as root.
TEST_F(Factory, takesAUsersProxyOnlyWhereNothingElseLeads) {
    if (geteuid() != 0)
        GTEST_SKIP() << "needs root to read other users' settings";
    OpenProxy neighbour(m_appliance.port());
    m_machine.set({{"elevated", true}});
    host::useLogons(m_machine, {"daemon"});
    {
        const host::ActingAs user(host::userOf(1));
        auto settings = host::RegistryKey::open(
            host::Hive::CurrentUser,
            R"(Software\Microsoft\Windows\CurrentVersion\Internet Settings)", host::Open::Create);
        settings->setValue("ProxyEnable", {1, "1"});
        settings->setValue("ProxyServer", {1, neighbour.address()});
    }
    std::optional<peers::Server> direct;
    const auto slow = [&](CTCPSocket& client) {
        std::this_thread::sleep_for(500ms);
        peers::relay(client, m_appliance.port());
    };
    direct.emplace(slow);
    const uint16_t port = direct->port();
    m_site.set("HOSTS", "localhost:" + std::to_string(port));
    const auto lastProxy = [&] { return m_factory.getLastGoodProxy()->proxy; };

    EXPECT_TRUE(m_factory.detectProxy(100, false));
    EXPECT_EQ(lastProxy().scheme, ProxyServer::Direct);
    EXPECT_EQ(neighbour.uses, 0);

    direct.reset();
    EXPECT_TRUE(m_factory.detectProxy(100, false));
    EXPECT_EQ(lastProxy().scheme, ProxyServer::Http);
    EXPECT_FALSE(m_factory.isTrusted(lastProxy()));
    EXPECT_TRUE(m_factory.connectApp(protocol, {.timeout = 100}).socket);
    EXPECT_EQ(neighbour.uses, 2);

    const OpenProxy installed(m_appliance.port());
    setProxy(installed.address());
    EXPECT_TRUE(m_factory.detectProxy(100, false));
    EXPECT_EQ(neighbour.uses, 2);
}

// As after an upgrade from a version that hasn't noted it. Only then do jobs get the proxy.
TEST_F(Factory, findsOutWhoHasNamedTheProxyInUse) {
    m_factory.setAllowAutoProxy(true);
    m_machine.set({{"elevated", true}});
    const OpenProxy proxy(m_appliance.port());
    const std::string host = "appliance.invalid:" + std::to_string(m_appliance.port());
    m_store.setValue("Proxy", "PROXY " + proxy.address(), "Proxy\\" + host + "\\LastGood");
    m_store.setValue("proxyDetect", "1", "Proxy\\ConnectionEvents\\" + host);
    EXPECT_FALSE(m_factory.isTrusted(ProxyServer::FromString(proxy.address())));
    setenv("https_proxy", proxy.address().c_str(), true);
    EXPECT_TRUE(connect("appliance.invalid"));
    unsetenv("https_proxy");
    EXPECT_TRUE(m_factory.isTrusted(ProxyServer::FromString(proxy.address())));
}

TEST_F(Factory, asksNobodyAndSearchesNothingWhenItIsToStop) {
    CThread thread;
    peers::Server proxy([](CTCPSocket& client) {
        peers::readHead(client);
        peers::send(client, "HTTP/1.1 407 Who?\r\nProxy-Authenticate: Basic\r\n\r\n");
    });
    peers::Server appliance([&](CTCPSocket& client) {
        thread.requestStop();
        peers::stall(client);
    });
    setProxy("127.0.0.1:" + std::to_string(proxy.port()));
    const std::string host = "localhost:" + std::to_string(appliance.port());
    const std::string section = "Proxy\\ConnectionEvents\\" + host;
    m_store.setValue("proxyDetect", "1", section);
    m_factory.setAllowAutoProxy(true);
    thread.start(
        [&] { EXPECT_FALSE(m_factory.connectApp({host}, protocol, {.timeout = 100}).socket); });
    thread.wait();
    EXPECT_EQ(m_gui.questions, 0);
    EXPECT_EQ(m_store.getValue("proxyDetect", {}, section), "1");
}

TEST_F(Factory, looksForProxiesWhereTheyMayBeOthers) {
    m_factory.setAllowAutoProxy(true);
    m_machine.set({{"interfaces", {{{"name", "eth0"}, {"addresses", {"10.0.0.5/24"}}}}}});
    const std::string section = "Proxy\\ConnectionEvents\\a.invalid:1;b.invalid:1";
    // Whether one more search is recorded.
    const auto searches = [&](const char* event) {
        const std::string before = m_store.getValue(event, "0", section);
        EXPECT_FALSE(
            m_factory.connectHTTP({"b.invalid:1", "a.invalid:1", "b.invalid:1"}, true, 100));
        return m_store.getValue(event, "0", section) != before;
    };
    // So that the next time is the first again.
    EXPECT_FALSE(searches("proxyDetect"));
    m_store.setValue("proxyDetect", "1", section);
    EXPECT_TRUE(searches("proxySearch"));
    EXPECT_FALSE(searches("proxySearch"));

    // With a proxy that is prescribed there is nothing to search.
    CRegistryConfigDB prescribed(host::Hive::LocalMachine, "Software\\Kestrim\\proxy",
                                 CRegistryConfigDB::Writable);
    prescribed.setValue("host", "127.0.0.1");
    prescribed.setValue("port", "1");
    host::shiftClocks(901s, 0s);
    EXPECT_TRUE(searches("proxyDetect"));
}

// A laptop between a café or an office, whose script names a proxy and whose firewall swallows the
// direct way, and a home without one, whose router gives it the same address.
TEST_F(Factory, usesANetworksProxyOnlyWhereItIsNamed) {
    m_factory.setAllowAutoProxy(true);
    const OpenProxy proxy(m_appliance.port());
    peers::Server scripts([&](CTCPSocket& client) {
        peers::readHead(client);
        peers::send(client, "HTTP/1.1 200 OK\r\n\r\nfunction FindProxyForURL() { return 'PROXY " +
                                proxy.address() + "'; }");
    });
    std::atomic<bool> isDirectWayFree;
    peers::Server direct([&](CTCPSocket& client) {
        if (isDirectWayFree)
            peers::relay(client, m_appliance.port());
        else
            peers::stall(client);
    });
    m_site.set("HOSTS", "localhost:" + std::to_string(direct.port()));
    const auto join = [&](const std::string& address, const std::string& router) {
        m_machine.set({{"elevated", true},
                       {"interfaces",
                        {{{"name", "wlan0"},
                          {"hardware", "02:00:00:00:00:05"},
                          {"addresses", {address + "/24"}},
                          {"gateway", "192.168.0.1"},
                          {"gatewayHardware", router}}}}});
    };

    const std::string cafe = "02:00:00:00:00:01", home = "02:00:00:00:00:02";
    const struct {
        std::string address, router;
        bool hasScript, isDirectWayFree, isProxyUsed, isProxyForJobs;
    } places[] = {
        {"192.168.0.94", cafe, true, false, true, true},
        {"192.168.0.94", home, false, true, false, false},
        {"192.168.0.94", home, false, false, true, false},  // nothing else leads out
        {"192.168.0.94", home, false, true, false, false},
        {"192.168.0.94", cafe, true, false, true, true},   // with yesterday's lease
        {"192.168.0.95", cafe, false, false, true, true},  // its script can't be had for the moment
    };
    for (const auto& place : places) {
        const std::ptrdiff_t which = &place - places;
        join(place.address, place.router);
        const std::string script =
            place.hasScript ? "http://127.0.0.1:" + std::to_string(scripts.port()) : "";
        m_machine.system("/run/NetworkManager/devices/2",
                         "dhcp4.ip_address=" + place.address + "\ndhcp4.wpad=" + script + "\n");
        isDirectWayFree = place.isDirectWayFree;
        const auto start = std::chrono::steady_clock::now();
        EXPECT_TRUE(m_factory.connectApp(protocol, {.timeout = 100}).socket) << which;
        EXPECT_LT(std::chrono::steady_clock::now() - start, 25s) << which;
        const ProxyServer last = m_factory.getLastGoodProxy()->proxy;
        EXPECT_EQ(last.scheme == ProxyServer::Http, place.isProxyUsed) << which;
        EXPECT_EQ(last.scheme == ProxyServer::Http && m_factory.isTrusted(last),
                  place.isProxyForJobs)
            << which;
    }

    // A redundant gateway has taken over. The connection is still the same.
    join("192.168.0.95", "02:00:00:00:00:03");
    EXPECT_TRUE(m_factory.isTrusted(m_factory.getLastGoodProxy()->proxy));
}

TEST_F(Factory, writesNothingWhereverTheDirectWayLeads) {
    m_factory.setAllowAutoProxy(true);
    std::string before;
    for (const char* const address : {"10.1.0.5/24", "10.2.0.5/24"}) {
        m_machine.set({{"interfaces", {{{"name", "eth0"}, {"addresses", {address}}}}}});
        EXPECT_TRUE(connect());
        const std::string stored = host::contentOf(m_machine.path() + "proxy.ini");
        EXPECT_TRUE(before.empty() || stored == before) << stored;
        before = stored;
    }
}

TEST_F(Factory, triesAProxyOnceThatThisNetworkNamesAgain) {
    std::atomic<bool> isOpen = true;
    std::atomic<int> uses = 0;
    peers::Server proxy([&](CTCPSocket& client) {
        ++uses;
        peers::readHead(client);
        if (!isOpen)
            return;
        peers::send(client, "HTTP/1.1 200 OK\r\n\r\n");
        peers::relay(client, m_appliance.port());
    });
    peers::Server scripts([&](CTCPSocket& client) {
        peers::readHead(client);
        peers::send(client,
                    "HTTP/1.1 200 OK\r\n\r\nfunction FindProxyForURL() { return 'PROXY "
                    "127.0.0.1:" +
                        std::to_string(proxy.port()) + "'; }");
    });
    const auto search = [&](const std::string& address) {
        m_machine.set({{"elevated", true},
                       {"interfaces", {{{"name", "eth0"}, {"addresses", {address + "/24"}}}}}});
        m_machine.system("/run/NetworkManager/devices/2",
                         "dhcp4.ip_address=" + address + "\ndhcp4.wpad=http://127.0.0.1:" +
                             std::to_string(scripts.port()) + "\n");
        return m_factory.proxyDetect({"appliance.invalid:" + std::to_string(m_appliance.port())},
                                     100, false);
    };
    EXPECT_TRUE(search("10.1.0.5"));
    isOpen = false;
    uses = 0;
    EXPECT_FALSE(search("10.1.0.7"));
    EXPECT_EQ(uses, 1);
}

TEST_F(Factory, keepsADeploymentsProxy) {
    EXPECT_FALSE(m_factory.manualProxyConfiguration());
    const ManualProxyInfo info{ProxyServer::FromString("p:3128"), "ada", "p\u00E4ss"};
    m_factory.migrateDeployTimeProxyCredentials(info);
    EXPECT_EQ(m_factory.manualProxyConfiguration(), info);
}

}  // namespace
