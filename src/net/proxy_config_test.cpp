#include "net/proxy_config.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "host/registry.h"
#include "host/testing.h"

using net::ProxyConfig;
using net::SchemeProxies;

namespace {

std::string describe(const SchemeProxies& proxies) {
    std::string text = std::to_string(proxies.mode);
    for (const auto& proxy :
         {proxies.single, proxies.http, proxies.https, proxies.ftp, proxies.socks}) {
        text += '|';
        if (proxy.scheme != net::ProxyServer::Invalid)
            text += proxy.ToURI();
    }
    return text;
}

TEST(SchemeProxies, parse) {
    const struct {
        const char *text, *expected;
    } cases[] = {
        {"", "0|||||"},
        {"proxy:8080", "1|proxy:8080||||"},
        {";;proxy:3128;", "1|proxy:3128||||"},
        {"http=a:3128;https=b:3129;socks=c:1080", "2||a:3128|b:3129||socks4://c:1080"},
        {"http=a:1;b:2", "2||a:1|||"},
        {"b:2;http=a:1", "1|b:2||||"},
        {"HTTP=a:1; https =b:2;http=c:3", "2||c:3|b:2||"},
        {"gopher=g:70", "2|||||"},
        {"socks=socks5://s:1080", "2|||||socks5://s:1080"},
        {"http=", "1|http:80||||"},
        {"ftp=a:1=http=b:2", "2||b:2||a:1|"},
        {"http=http://x/y", "2|||||"},
    };
    for (const auto& test : cases)
        EXPECT_EQ(describe(SchemeProxies::parse(test.text)), test.expected) << test.text;
}

TEST(ProxyConfig, isThatOfTheUser) {
    host::TestHost machine;
    machine.system("/etc/resolv.conf", "search b\u00FCro.example 100%.example invalid\n");
    auto key = host::RegistryKey::open(
        host::Hive::CurrentUser, R"(Software\Microsoft\Windows\CurrentVersion\Internet Settings)",
        host::Open::Create);
    key->setValue("AutoDetect", {4, "1"});
    key->setValue("ProxyEnable", {4, "1"});
    key->setValue("ProxyServer", {1, "proxy:80"});
    key->setValue("ProxyOverride", {1, "*.local"});

    ProxyConfig config = net::userProxies();
    EXPECT_TRUE(config.autoDetect);
    EXPECT_EQ(config.pacUrl, "");
    EXPECT_EQ(describe(config.proxies), "1|proxy:80||||");
    EXPECT_EQ(config.bypassList, "*.local");

    key->setValue("AutoConfigURL", {1, "http://pac/"});
    EXPECT_EQ(net::userProxies().pacUrl, "http://pac/");
    config = net::defaultConnectionProxies();
    EXPECT_EQ(config.pacUrl, "http://pac/");
    EXPECT_EQ(describe(config.proxies), "1|proxy:80||||");
}

TEST(ProxyConfig, isThatOfTheMachine) {
    const host::TestHost machine;
    unsetenv("http_proxy");
    unsetenv("https_proxy");
    setenv("no_proxy", "*.local", 1);
    const ProxyConfig direct = net::machineProxies();
    EXPECT_TRUE(direct.autoDetect);
    EXPECT_EQ(direct.bypassList, "");

    setenv("https_proxy", "http://proxy:3128", 1);
    const ProxyConfig config = net::machineProxies();
    EXPECT_EQ(describe(config.proxies), "2|||proxy:3128||");
    EXPECT_EQ(config.bypassList, "*.local");
}

}  // namespace
