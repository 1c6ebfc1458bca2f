#include "net/proxy_config.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "host/files.h"
#include "host/testing.h"
#include "host/user.h"

using net::ProxyConfig;
using net::ProxyServer;

namespace {

// A user whose home is the test's own folder, which takes root.
class Firefox : public testing::Test {
protected:
    void SetUp() override {
        if (geteuid() != 0)
            GTEST_SKIP() << "needs root to be a user with another home";
        host::User user = host::currentUser();
        user.home = m_machine.path() + "home";
        m_user.emplace(user);
        m_folder = host::folder(host::Folder::Firefox);
    }

    void write(const std::string& path, const std::string& text) const {
        const std::filesystem::path file = m_folder + path;
        std::filesystem::create_directories(file.parent_path());
        std::ofstream(file) << text;
    }

    // What comes of a profile with these preferences.
    ProxyConfig read(const std::string& preferences) const {
        write("profiles.ini", "[Profile0]\nName=x\nPath=x\nIsRelative=1\n");
        write("x/prefs.js", preferences);
        const auto configs = net::firefoxProxies();
        EXPECT_EQ(configs.size(), 1u);
        return configs.at(0);
    }
    static std::string set(const std::string& name, const std::string& value) {
        return "user_pref(\"network.proxy." + name + "\", " + value + ");\n";
    }

    const host::TestHost m_machine;
    std::optional<host::ActingAs> m_user;
    std::string m_folder;
};

TEST_F(Firefox, findsProfiles) {
    EXPECT_TRUE(net::firefoxProxies().empty());
    write("profiles.ini",
          "[General]\nStartWithLastProfile=1\n"
          "[Profile0]\nName=a\nPath=Profiles/a\nIsRelative=1\n"
          "[profile1]\nName=b\nPath=" +
              m_folder +
              "b\nIsRelative=0\n"
              "[Profile2]\nName=missing\nPath=missing\nIsRelative=1\n"
              "[Profile3]\nPath=Profiles/a\nIsRelative=1\n"
              "[Install]\nName=a\nPath=Profiles/a\nIsRelative=1\n");
    write("Profiles/a/prefs.js", set("type", "4"));
    write("b/prefs.js", set("type", "2") + set("autoconfig_url", "\"http://pac/\""));
    const auto configs = net::firefoxProxies();
    ASSERT_EQ(configs.size(), 2u);
    EXPECT_TRUE(configs[0].autoDetect);
    EXPECT_EQ(configs[1].pacUrl, "http://pac/");
}

TEST_F(Firefox, findsTheProfilesOfNewUsers) {
    m_folder = host::folder(host::Folder::Home) + ".config/mozilla/firefox/";
    EXPECT_TRUE(read(set("type", "4")).autoDetect);
}

TEST_F(Firefox, readsManualProxies) {
    const std::string manual = set("type", "1"), http = set("http", "\"p\"");
    const auto shared = read(manual + http + set("http_port", "3128") +
                             set("share_proxy_settings", "true") + set("ssl", "\"q\""));
    EXPECT_EQ(shared.proxies.single.ToURI(), "p:3128");

    const auto each = read(manual + http + set("http_port", "0") + set("ssl", "\"q\"") +
                           set("ssl_port", "2") + set("ftp", "\"r\"") + set("socks", "\"s\""));
    EXPECT_EQ(each.proxies.http.ToURI(), "p:80");
    EXPECT_EQ(each.proxies.https.ToURI(), "q:2");
    EXPECT_EQ(each.proxies.ftp.ToURI(), "r:80");
    EXPECT_EQ(each.proxies.socks.ToURI(), "socks4://s:1080");

    const auto socks = read(manual + set("socks", "\"s\"") + set("socks_version", "5"));
    EXPECT_EQ(socks.proxies.socks.scheme, ProxyServer::Socks5);

    for (const std::string type : {"0", "3", "5", "7"})
        EXPECT_EQ(read(set("type", type) + http).proxies.mode, net::SchemeProxies::None) << type;
}

TEST_F(Firefox, skipsWhatIsNoPreference) {
    const auto lineOf = [](size_t size) {  // without the line feed
        const std::string line = set("autoconfig_url", "\"\"");
        return set("autoconfig_url", "\"" + std::string(size - line.size() + 1, 'x') + "\"");
    };
    const std::string script = set("type", "2") + set("autoconfig_url", "\"old\"");
    const struct {
        std::string line;
        bool isRead;
    } cases[] = {
        {set("autoconfig_url", "\"new\""), true},
        {"USER_pref(\"network.proxy.autoconfig_url\", \"new\");\n", false},
        {" " + set("autoconfig_url", "\"new\""), false},
        {"#" + set("autoconfig_url", "\"new\""), false},
        {set("autoconfig_url", ""), false},
        {"user_pref(\"network.proxy.autoconfig_url", false},
        {"user_pref(\"\xE4\", \"\xF6\");\n\n\xFC\n", false},
        {lineOf(1022), true},
        {lineOf(1023), false},
        {lineOf(5000), false},
    };
    for (const auto& test : cases) {
        const auto config = read(script + test.line);
        EXPECT_EQ(config.pacUrl != "old", test.isRead) << test.line;
    }
    EXPECT_EQ(read(lineOf(5000) + script).pacUrl, "old");
}

}  // namespace
