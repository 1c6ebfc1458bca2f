#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "config/ini_file_config_db.h"
#include "config/registry_config_db.h"
#include "config/site_settings.h"
#include "config/testing.h"
#include "host/clock.h"
#include "host/files.h"
#include "host/process.h"
#include "host/registry.h"
#include "host/test_certificates.h"
#include "host/user.h"
#include "net/connection_factory.h"
#include "peers/server.h"
#include "security/secure_text.h"
#include "security/username_password_credential.h"

using net::HostPortPair;
using net::ProxyServer;
using namespace std::chrono_literals;
namespace fs = std::filesystem;

namespace {

const std::string host = "appliance.invalid:443";  // which only the proxy can reach
const std::string settings = R"(Software\Microsoft\Windows\CurrentVersion\Internet Settings)";

class Detection : public testing::Test {
protected:
    Detection() {
        m_certificates.make("root", "/CN=Root", {"basicConstraints=critical,CA:TRUE"});
        m_certificates.make("server", "/CN=Server", {"subjectAltName=DNS:appliance.invalid"},
                            "root");
        m_site.trust({m_certificates.der("root")});
        m_site.install(m_machine.path());
        // Root's own settings don't count, so another user sits before the machine.
        m_machine.set({{"consoleSession", 2}, {"sessions", {{{"id", 2}, {"user", m_user.name}}}}});
        const ::host::ActingAs asUser(m_user);
        ::host::RegistryKey::open(::host::Hive::CurrentUser, settings, ::host::Open::Create)
            ->setValue("AutoConfigURL",
                       {1, "http://127.0.0.1:" + std::to_string(m_scripts.port()) + "/proxy.pac"});
        m_dataFolder = ::host::folder(::host::Folder::UserData);
    }
    void SetUp() override {
        const ::host::ActingAs asUser(m_user);
        if (!std::ifstream(*::host::programOf(getpid())))
            GTEST_SKIP() << "needs a clone in a folder that other users can enter";
    }

    // A proxy with the appliance behind it, for those who know the password.
    void serve(CTCPSocket& client) const {
        std::string head;
        while (head.find("Proxy-Authorization: Basic YWRhOng=") == head.npos) {
            if (!head.empty())
                peers::send(client,
                            "HTTP/1.1 407 Who are you?\r\nProxy-Authenticate: Basic\r\n"
                            "Content-Length: 0\r\n\r\n");
            head = peers::readHead(client);
            if (!head.starts_with("CONNECT " + host))
                return;
        }
        peers::send(client, "HTTP/1.1 200 OK\r\n\r\n");
        const auto secure = peers::startTLS(client, peers::identity(m_certificates, "server"));
        const std::string ping = peers::readHead(*secure);
        const size_t id = ping.find("X-Request-Id: ");
        if (id != ping.npos)
            peers::send(*secure, "HTTP/1.1 200 OK\r\n" + ping.substr(id, ping.find('\n', id) - id) +
                                     "\r\n\r\n");
    }
    void serveScript(CTCPSocket& client) const {
        peers::readHead(client);
        ::host::shiftClocks(0s, 70s);  // which the search and then the user take
        peers::send(client, "HTTP/1.1 200 OK\r\n\r\nfunction FindProxyForURL() { return 'PROXY " +
                                proxy() + "'; }");
    }
    std::string proxy() const { return "127.0.0.1:" + std::to_string(m_proxy.port()); }

    ::host::TestHost m_machine;
    const ::host::User m_user = ::host::userOf(geteuid() == 0 ? 1 : geteuid());
    const ::host::TestCertificates m_certificates{m_machine};
    TestSite m_site;
    peers::Server m_proxy{[this](CTCPSocket& client) { serve(client); }};
    peers::Server m_scripts{[this](CTCPSocket& client) { serveScript(client); }};
    std::string m_dataFolder;  // of that user
    CINIFileConfigDB m_store{m_machine.path() + "proxy.ini"};
    CConnectionFactory m_factory{m_store, "Proxy", nullptr, 's'};
};

TEST_F(Detection, findsInAnotherProcessWhatAUsersScriptNames) {
    ASSERT_TRUE(m_factory.proxyDetect({host}, 60, true));
    const auto found = m_factory.getLastGoodProxy({"appliance.invalid", 443});
    ASSERT_TRUE(found);
    EXPECT_EQ(found->proxy.ToURI(), proxy());
    EXPECT_EQ(found->username + ":" + found->password, "ada:x");
    EXPECT_NE(m_store.getValue("connectSuccess", {}, "Proxy\\ConnectionEvents\\" + host), "");
    EXPECT_TRUE(fs::is_empty(m_dataFolder));
}

// He sees the proxy in his file, and the service logs on there.
TEST_F(Detection, givesTheUserNoPasswordOfTheCompany) {
    std::string password = "x";
    const auto ada = std::make_shared<UsernamePasswordCredential>(
        u"ada", secureUtf8ToWide(password.data(), password.size()));
    const auto store = m_store.openSection("Proxy");
    const auto enter = [&](const std::string& server) {
        ProxyConfigDB(*store, 's')
            .Add({}, ProxyConfigDB::GlobalManual, {ProxyServer::FromString(server), ada});
    };
    enter(proxy());
    m_machine.set({{"fail", {{"process.start", 1260}}}});
    ASSERT_TRUE(m_factory.proxyDetect({host}, 60, true));
    EXPECT_EQ(m_factory.getLastGoodProxy({"appliance.invalid", 443})->proxy.ToURI(), proxy());

    // What he gets when that one is dead.
    enter("127.0.0.1:1");
    m_machine.set({{"fail", nullptr}});
    std::string handed;
    std::jthread user([&](const std::stop_token& stop) {
        while (handed.empty() && !stop.stop_requested()) {
            for (const auto& file : fs::directory_iterator(m_dataFolder)) {
                if (file.path().filename().string().starts_with("pd-"))
                    handed = ::host::contentOf(file.path());
            }
        }
    });
    EXPECT_TRUE(m_factory.proxyDetect({host}, 60, true));
    user = {};
    EXPECT_NE(handed.find("127.0.0.1:1"), handed.npos);
    EXPECT_EQ(handed.find("ProxyPass"), handed.npos);
}

// He is asked for the password all the same.
TEST_F(Detection, handsTheUserTheProxiesThatOnlyTheMachineNames) {
    {
        const ::host::ActingAs asUser(m_user);
        ::host::RegistryKey::open(::host::Hive::CurrentUser, settings, ::host::Open::Write)
            ->setValue("AutoConfigURL", {1, ""});
    }
    setenv("https_proxy", proxy().c_str(), true);
    const bool isFound = m_factory.proxyDetect({host}, 60, true);
    unsetenv("https_proxy");
    ASSERT_TRUE(isFound);
    const auto found = m_factory.getLastGoodProxy({"appliance.invalid", 443});
    ASSERT_TRUE(found);
    EXPECT_EQ(found->proxy.ToURI() + " " + found->username, proxy() + " ada");
    EXPECT_TRUE(m_factory.isTrusted(found->proxy));
}

TEST_F(Detection, failsWhereThereIsNoWay) {
    EXPECT_FALSE(m_factory.proxyDetect({"other.invalid:1"}, 60, true));
    EXPECT_FALSE(m_factory.getLastGoodProxy({"other.invalid", 1}));
}

TEST_F(Detection, isDoneWhenNoProcessStarts) {
    m_machine.set({{"fail", {{"process.start", 1260}}}});
    EXPECT_TRUE(m_factory.proxyDetect({host}, 60, true));
    EXPECT_FALSE(m_factory.getLastGoodProxy({"appliance.invalid", 443}));
}

TEST_F(Detection, followsNoLinkThatTheUserCouldntFollowHimself) {
    if (geteuid() != 0)
        GTEST_SKIP() << "needs root to have more rights than the user";
    const std::string secret = m_machine.path() + "secret";
    const std::string text =
        "[Proxy]\ndetectResult=1\n[Proxy\\" + host + "\\LastGood]\nProxy=PROXY secret:1\n";
    ASSERT_EQ(::host::replaceFile(secret, text, ::host::AccessRule::ownerOnly()), 0u);
    std::thread user([&] {
        fs::create_symlink(secret, m_machine.path() + "link");
        while (true) {
            for (const auto& file : fs::directory_iterator(m_dataFolder)) {
                if (file.path().filename().string().starts_with("pd-"))
                    return fs::rename(m_machine.path() + "link", file);
            }
        }
    });
    EXPECT_TRUE(m_factory.proxyDetect({host}, 1, true));
    user.join();
    EXPECT_FALSE(m_factory.getLastGoodProxy({"appliance.invalid", 443}));
    EXPECT_EQ(host::contentOf(secret), text);
}

// With this protection nobody could read what another process stores, so none is started.
TEST_F(Detection, yieldsToThePrescribedProxy) {
    CConnectionFactory factory(m_store, "Proxy", nullptr, 'u');
    EXPECT_FALSE(factory.proxyDetect({host}, 60, true));

    CRegistryConfigDB prescribed(::host::Hive::LocalMachine, "Software\\Kestrim\\proxy",
                                 CRegistryConfigDB::Writable);
    const struct {
        const char *host, *port;
        bool isUsed;
        const char* proxy;
    } cases[] = {
        {"p", "8080", true, "p:8080"},
        {"q", "", false, "p:8080"},
        {"http://q/", "1", false, "p:8080"},
        {"q", "none", true, ""},  // port 0
    };
    for (const auto& test : cases) {
        prescribed.setValue("host", test.host);
        prescribed.setValue("port", test.port);
        EXPECT_EQ(factory.proxyDetect({host}, 60, true), test.isUsed) << test.host;
        const auto manual = factory.manualProxyConfiguration();
        EXPECT_EQ(manual ? manual->proxy.ToURI() : "", test.proxy) << test.port;
    }
}

// Sits before the machine.
class Ada : public ProxyGUI {
    std::shared_ptr<ICredential> getCredentials(const std::string&, const ::host::Wait&) override {
        std::string password = "x";
        return std::make_shared<UsernamePasswordCredential>(
            u"ada", secureUtf8ToWide(password.data(), password.size()));
    }
};

}  // namespace

int main(int count, char** arguments) {
    if (CCmdLineArgs::current().size() > 2)
        loadSiteSettings(getenv("HARLEN_HOST_ROOT") + std::string("server.lic"));
    Ada ada;
    CConnectionFactory::main_hook(CCmdLineArgs::current(), &ada);
    testing::InitGoogleTest(&count, arguments);
    return RUN_ALL_TESTS();
}
