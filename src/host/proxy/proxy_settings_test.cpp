#include "host/proxy/proxy_settings.h"

#include <gtest/gtest.h>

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
    setenv("http_proxy", "http://ada:p@ss@proxy:3128/", 1);
    setenv("https_proxy", "other:3129", 1);
    setenv("no_proxy", "localhost, .corp.test,*.local", 1);
    EXPECT_EQ(host::machineProxySettings()->proxy, "http=http://proxy:3128;https=other:3129");
    EXPECT_EQ(host::machineProxySettings()->bypass, "localhost;*.corp.test;*.local");
    unsetenv("http_proxy");
    EXPECT_EQ(host::machineProxySettings()->proxy, "https=other:3129");
}

TEST(ProxySettings, passwordsOfTheMachine) {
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

TEST(ProxySettings, placesOfTheNetworksScript) {
    host::TestHost machine;
    EXPECT_TRUE(host::pacCandidates().empty());
    machine.system("/etc/resolv.conf",
                   "domain old\nnameserver 10.0.0.1\nsearch a.example local b.example\n");
    EXPECT_EQ(host::pacCandidates(), (std::vector<std::string>{"http://wpad.a.example/wpad.dat",
                                                               "http://wpad.b.example/wpad.dat"}));
}

}  // namespace
