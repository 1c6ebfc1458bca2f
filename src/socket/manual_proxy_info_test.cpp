#include "socket/manual_proxy_info.h"

#include <gtest/gtest.h>

using net::ProxyServer;

namespace {

using Map = std::map<std::string, std::string>;

ProxyServer proxy(const char* uri) {
    return ProxyServer::FromString(uri);
}

TEST(ManualProxyInfo, travelsAsAMap) {
    const std::pair<ManualProxyInfo, Map> cases[] = {
        {{}, {}},
        {{proxy("host:3128"), "", ""}, {{"pl", "host:3128"}}},
        {{proxy("direct://"), "ada", ""}, {{"pl", "direct://"}, {"pu", "ada"}}},
        {{proxy("socks5://host:1"), "ada", "x;=\\"},
         {{"pl", "socks5://host:1"}, {"pu", "ada"}, {"pw", "x;=\\"}}},
    };
    for (const auto& [info, map] : cases) {
        EXPECT_EQ(info.toMap(), map);
        EXPECT_EQ(ManualProxyInfo::fromMap(map), info);
        EXPECT_EQ(ManualProxyInfo::fromString(info.toString()), info);
    }

    const ManualProxyInfo withoutProxy{{}, "ada", "x"};
    EXPECT_EQ(withoutProxy.toMap(), Map());
    EXPECT_EQ(ManualProxyInfo::fromMap({{"pu", "ada"}, {"pw", "x"}}), ManualProxyInfo());
}

TEST(ManualProxyInfo, comparesWhatMatters) {
    const ManualProxyInfo info{proxy("host:80"), "ada", "x"};
    const ManualProxyInfo sameHost{proxy("HOST:80"), "ada", "x"};
    const ManualProxyInfo otherPort{proxy("host:81"), "ada", "x"};
    const ManualProxyInfo otherPassword{proxy("host:80"), "ada", "X"};
    EXPECT_EQ(info, sameHost);
    EXPECT_NE(info, otherPort);
    EXPECT_NE(info, otherPassword);
    EXPECT_EQ((ManualProxyInfo{{ProxyServer::Direct, {"a", 1}}, "", ""}),
              (ManualProxyInfo{{ProxyServer::Direct, {"b", 2}}, "", ""}));
}

}  // namespace
