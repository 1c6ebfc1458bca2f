#include "host/proxy/proxy_settings.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>

#include "host/registry.h"
#include "host/testing.h"

namespace {

TEST(ProxySettings, ofTheUser) {
    const host::TestHost machine;
    EXPECT_EQ(host::userProxySettings()->proxy, "");

    auto key = host::RegistryKey::open(
        host::Hive::CurrentUser, R"(SOFTWARE\Microsoft\Windows\CurrentVersion\Internet Settings)",
        host::Open::Create);
    key->setValue("AutoDetect", {4, "1"});
    key->setValue("AutoConfigURL", {1, "http://pac/"});
    key->setValue("ProxyServer", {1, "proxy:80"});
    key->setValue("ProxyOverride", {1, "*.local"});
    auto settings = host::userProxySettings();
    EXPECT_TRUE(settings->autoDetect);
    EXPECT_EQ(settings->pacUrl, "http://pac/");
    EXPECT_EQ(settings->proxy, "");  // not enabled
    EXPECT_EQ(settings->bypass, "*.local");

    key->setValue("ProxyEnable", {4, "1"});
    EXPECT_EQ(host::userProxySettings()->proxy, "proxy:80");
}

TEST(ProxySettings, ofTheMachine) {
    const host::TestHost machine;
    setenv("http_proxy", "http://ada:p@ss@proxy:3128/", 1);
    setenv("https_proxy", "other:3129", 1);
    setenv("no_proxy", "localhost, .corp.test,*.local", 1);
    EXPECT_EQ(host::machineProxySettings()->proxy, "http=http://proxy:3128;https=other:3129");
    EXPECT_EQ(host::machineProxySettings()->bypass, "localhost;*.corp.test;*.local");
    unsetenv("http_proxy");
    EXPECT_EQ(host::machineProxySettings()->proxy, "https=other:3129");
    for (const char* const cutOff :
         {"http://ada:p #ss@proxy:3128", "'http://ada:p'ss@proxy:3128'"}) {
        setenv("https_proxy", cutOff, 1);
        EXPECT_EQ(host::machineProxySettings()->proxy, "https=http://ada:?");
    }
    setenv("https_proxy", "http://[::1]:3129", 1);
    EXPECT_EQ(host::machineProxySettings()->proxy, "https=http://[::1]:3129");
    unsetenv("https_proxy");
    unsetenv("no_proxy");
}

TEST(ProxySettings, passwordsOfTheMachine) {
    const host::TestHost machine;
    const struct {
        const char *url, *expected;
    } cases[] = {
        {"http://ada:p%40ss%3a1%25@proxy:3128/", "http://proxy:3128 ada p@ss:1%"},
        {"ada%5Cb:100%@%zz@proxy", "proxy ada\\b 100%@%zz"},
        {"http://proxy:3128", ""},
        {"http://proxy", ""},
        {"http://ada@proxy:3128", ""},
        {"http://ada:@proxy:3128", ""},
        {"", ""},
    };
    for (const auto& test : cases) {
        setenv("https_proxy", test.url, 1);
        std::string found;
        for (const host::ProxyUser& user : host::machineProxyUsers())
            found += user.proxy + " " + user.name + " " + user.password;
        EXPECT_EQ(found, test.expected) << test.url;
    }
    unsetenv("https_proxy");
}

TEST(ProxySettings, asWrittenIntoTheMachinesFile) {
    host::TestHost machine;
    const std::pair<const char*, const char*> cases[] = {
        {"http_proxy=http://proxy:3128", "http://proxy:3128"},
        {"HTTP_PROXY=\"http://proxy:3128\"\r\n", "http://proxy:3128"},
        {"export http_proxy='http://proxy:3128' # the office's\n", "http://proxy:3128"},
        {"http_proxy=http://proxy:3128\t# the office's\r\n", "http://proxy:3128"},
        {"http_proxy=http://ada:p #1@proxy", "http://ada:p"},
        {"http_proxy=\"http://ada:p #1@proxy\"", "http://ada:p #1@proxy"},
        {"http_proxy=http://ada:a b#1@proxy ", "http://ada:a b#1@proxy"},
        {"http_proxy=http://CORP\\\\ada:p@proxy", "http://CORP\\ada:p@proxy"},
        {"http_proxy=http://CORP\\ada:p@proxy", "http://CORP\\ada:p@proxy"},
        {"http_proxy=old\n  http_proxy=new\n#http_proxy=no\nmy_http_proxy=no\n", "new"},
        {"http_proxy=\n", ""},
        {"http_proxy=\"", ""},
        {"http_proxy", ""},
    };
    for (const auto& [file, value] : cases) {
        machine.system("/etc/environment", file);
        EXPECT_EQ(host::machineVariables()["http_proxy"], value) << file;
    }
}

// Services run for months with what they were started with.
TEST(ProxySettings, ofTheMachineAsTheyStandNow) {
    host::TestHost machine;
    setenv("HTTPS_PROXY", "http://ada:old@proxy", 1);
    const auto passwords = [] {
        std::string all;
        for (const host::ProxyUser& user : host::machineProxyUsers())
            all += user.password + " ";
        return all;
    };
    EXPECT_EQ(host::machineProxySettings()->proxy, "https=http://proxy");
    EXPECT_EQ(passwords(), "old ");
    machine.system("/etc/environment", "https_proxy=http://ada:new@other\nno_proxy=.corp.test\n");
    const bool isRoot = geteuid() == 0;
    EXPECT_EQ(host::machineProxySettings()->proxy,
              isRoot ? "https=http://other" : "https=http://proxy");
    EXPECT_EQ(host::machineProxySettings()->bypass, "*.corp.test");
    EXPECT_EQ(passwords(), isRoot ? "new old " : "old new ");
    unsetenv("HTTPS_PROXY");
}

TEST(ProxySettings, placesOfTheNetworksScript) {
    host::TestHost machine;
    EXPECT_TRUE(host::pacCandidates().empty());
    machine.system("/etc/resolv.conf",
                   "domain old\nnameserver 10.0.0.1\nsearch a.example local b.example\n");
    EXPECT_EQ(host::pacCandidates(), (std::vector<std::string>{"http://wpad.a.example/wpad.dat",
                                                               "http://wpad.b.example/wpad.dat"}));
}

}  // namespace
