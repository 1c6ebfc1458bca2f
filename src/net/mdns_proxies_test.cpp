#include <gtest/gtest.h>

#include "config/testing.h"
#include "host/test_network.h"
#include "host/testing.h"
#include "net/proxy_config.h"
#include "peers/dns.h"
#include "socket/mdns.h"

namespace {

struct Announcement {
    std::string name;
    uint16_t weight, port;
    std::string address;  // four bytes, or none
};

std::vector<std::string> proxiesOf(const std::vector<Announcement>& announcements) {
    const host::TestNetwork network;
    network.ip("address add 10.0.0.5/20 dev eth0");
    std::unique_ptr<peers::DnsServer> neighbour;
    network.atNeighbour([&] {
        network.ip("address add 10.0.0.1/20 dev eth0");
        neighbour = std::make_unique<peers::DnsServer>(
            "10.0.0.1", [&](const std::string& question, const auto& reply) {
                for (const auto& [name, weight, port, address] : announcements) {
                    std::vector<peers::DnsRecord> records = {
                        {"_kvq-acme._tcp.local", mdns::PTR, peers::dnsName(name)},
                        {name, mdns::SRV, peers::srvData(0, weight, port, "pc.local")}};
                    if (!address.empty())
                        records.push_back({"pc.local", mdns::A, address});
                    reply(peers::dnsAnswer(question, records));
                }
            });
    });

    std::vector<std::string> proxies;
    for (const net::ProxyConfig& config : net::mdnsProxies())
        proxies.push_back(config.proxies.http.ToURI());
    return proxies;
}

TEST(MDNSProxies, areTheTwoOfLowestWeight) {
    const host::TestHost machine;
    if (!host::TestNetwork())
        GTEST_SKIP() << host::TestNetwork::reason;
    const TestSite site{{"COMPANY", "acme"}};
    using Proxies = std::vector<std::string>;
    const std::string one = "\x0a\1\1\1", two = "\x0a\1\1\2", three = "\x0a\1\1\3";
    EXPECT_EQ(proxiesOf({{"b", 5, 3128, one}, {"a", 9, 0, two}, {"a", 1, 1, three}}),
              (Proxies{"10.1.1.1:3128", "10.1.1.2:80"}));
    EXPECT_EQ(proxiesOf({{"c", 10, 1, one}, {"b", 0, 2, two}, {"a", 0, 3, ""}}),
              (Proxies{"", "10.1.1.2:2"}));
}

}  // namespace
