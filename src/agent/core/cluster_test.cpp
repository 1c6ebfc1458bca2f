/*
 * Checks in which order drawAppliances() lists the addresses that an agent tries, and when
 * storeCluster() reports news. The fixture keeps the settings in an INI file of a test machine.
 * The tests change them by setters, by raw stored values or with a whole client config, and
 * addresses() reads the outcome back as hosts with ports. Where equals come in random order, they
 * are compared without it.
 */
#include "agent/core/cluster.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "config/ini_file_config_db.h"
#include "config/testing.h"
#include "host/clock.h"
#include "host/testing.h"
#include "peers/dns.h"

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

namespace {

// The name follows from the id, so node(3, true) shows up as n3:443 in the expected lists.
RClusterNodeInfo node(uint32_t id, bool isEnabled, int timezone = 0) {
    return {id, isEnabled, "n" + std::to_string(id), 443, false, timezone};
}

class Cluster : public testing::Test {
protected:
    // Those that the agent tries, one after the other.
    std::vector<std::string> addresses(const std::string& connectedTo = {}) {
        std::vector<std::string> hosts;
        for (const auto& appliance : harlen::drawAppliances(m_settings, connectedTo).appliances)
            hosts.push_back(appliance.host);
        return hosts;
    }

    // Sets both, so that in a loop over cases no option of the case before is left.
    void choose(const std::string& method, harlen::HarlenClientSettings::TextMap options = {}) {
        m_settings.setClusterNodesChooseMethod(method);
        m_settings.setClusterNodesOptions(options);
    }

    wire::HarlenClientConfig config() {
        wire::HarlenClientConfig config;
        config.isClusteringSupported.set(true);
        config.clusterNodes.set({node(1, true), node(2, true)});
        config.clusterNodesChooseMethod.set("random");
        config.clusterNodesOptions.set({});
        return config;
    }

    // The order of these three matters: the store lies in the machine's directory, and the
    // settings work on the store.
    host::TestHost m_machine;
    CINIFileConfigDB m_store{m_machine.path() + "settings.ini"};
    harlen::HarlenClientSettings m_settings{m_store};
};

TEST_F(Cluster, triesEnabledNodesFirst) {
    EXPECT_THAT(addresses(), IsEmpty());
    // A preferred node alone leads nowhere as long as no nodes are listed.
    m_settings.setClusterPreferredNode(node(3, true));
    EXPECT_THAT(addresses(), IsEmpty());

    m_settings.setClusterNodes({node(1, false)});
    EXPECT_THAT(addresses(), ElementsAre("n3:443", "n1:443"));

    // n3 is now both preferred and listed, and still must come up just once.
    m_settings.setClusterNodes({node(1, false), node(2, true), node(3, true)});
    EXPECT_THAT(addresses(), ElementsAre("n3:443", "n2:443", "n1:443"));
}

TEST_F(Cluster, triesTheNearestTimezoneFirst) {
    // POSIX reverses the sign: XXX-1 is one hour ahead of UTC, so the offset 1 is the nearest.
    // tzset() makes the C library read the variable.
    setenv("TZ", "XXX-1", 1);
    tzset();
    // n3 and n4 share the machine's offset, n1 is six hours away, and n2 comes last in spite of
    // its offset because it is off.
    m_settings.setClusterNodes(
        {node(1, true, -5), node(2, false, 1), node(3, true, 1), node(4, true, 1)});
    choose("timezone_offset");
    const std::vector<std::string> all = addresses();
    ASSERT_EQ(all.size(), 4u);
    EXPECT_THAT(std::vector(all.begin(), all.begin() + 2),
                UnorderedElementsAre("n3:443", "n4:443"));
    EXPECT_EQ(all[2], "n1:443");
    EXPECT_EQ(all[3], "n2:443");
}

TEST_F(Cluster, startsWithANameThatLeadsToIt) {
    m_settings.setClusterNodes({node(1, false), node(2, true)});
    // An empty port becomes 443. A name that is the one of n1, which is off, doesn't bring it to
    // the front, and an empty name or a service that yields no host adds nothing.
    const struct {
        const char *method, *host, *port;
        std::vector<std::string> addresses;
    } cases[] = {
        {"a_record", "any", "", {"any:443", "n2:443", "n1:443"}},
        {"anycast", "any", "8443", {"any:8443", "n2:443", "n1:443"}},
        {"a_record", "n1", "443", {"n2:443", "n1:443"}},
        {"a_record", "", "443", {"n2:443", "n1:443"}},
        {"srv_record", "no service", "", {"n2:443", "n1:443"}},
    };
    for (const auto& test : cases) {
        choose(test.method, {{"hostname", test.host}, {"port", test.port}});
        EXPECT_EQ(addresses(), test.addresses) << test.method << " " << test.host;
    }
}

TEST_F(Cluster, asksTheDomainForItsNodes) {
    const std::string service = "_harlen._tcp.Example.com";
    // Listed nodes, hosts of the site, the service's own domain and names below it count, whatever
    // the case of their letters. A name that merely ends in the same letters, the parent domain
    // and a bare IP address don't.
    const char* const targets[] = {"n1",        "a.example.com",      "attacker.net", "EXAMPLE.com",
                                   "site.host", "notexample.com",     "com",          "preferred",
                                   "10.0.0.1",  "example.com.net.org"};
    const peers::DnsServer dns([&](const std::string& question, const auto& reply) {
        std::vector<peers::DnsRecord> records;
        // The priority falls from 100 for the first target to 91 for the last, and in SRV records
        // the lowest number goes first. So the accepted ones are expected in reverse.
        for (const char* target : targets)
            records.push_back(
                {service, 33, peers::srvData(uint16_t(100 - records.size()), 0, 443, target)});
        reply(peers::dnsAnswer(question, records));
    });
    m_machine.set({{"dnsServer", dns.address()}});
    const TestSite site{{"HOSTS", "site.host:8443"}};
    m_settings.setClusterNodes({node(1, true)});
    // This node is off, so it stays at the end although DNS names it too.
    m_settings.setClusterPreferredNode(RClusterNodeInfo{9, false, "preferred", 443, false, 0});
    choose("srv_record", {{"hostname", service}, {"port", "443"}});
    // site.host comes twice as its ports differ: 443 is from the record, 8443 from the site.
    EXPECT_THAT(addresses(), ElementsAre("site.host:443", "EXAMPLE.com:443", "a.example.com:443",
                                         "n1:443", "site.host:8443", "preferred:443"));
}

TEST_F(Cluster, doesNotWaitForSilentDnsServers) {
    // It doesn't call reply, but moves the clocks on by five seconds, so that the test needn't sit
    // out the wait.
    const peers::DnsServer dns([](const std::string&, const auto&) {
        std::this_thread::sleep_for(100ms);  // until somebody waits
        host::shiftClocks(0s, 5s);
    });
    m_machine.set({{"dnsServer", dns.address()}});
    m_settings.setClusterNodes({node(1, true)});
    choose("srv_record", {{"hostname", "_harlen._tcp.example"}});
    const auto begin = std::chrono::steady_clock::now();
    EXPECT_THAT(addresses(), ElementsAre("n1:443"));
    EXPECT_LT(std::chrono::steady_clock::now() - begin, 4s);
}

TEST_F(Cluster, replacesDamagedNodes) {
    // Values that can't be read have to count as no nodes, and must not keep new ones from being
    // stored.
    m_store.setValue("cluster_nodes", "|L damaged");
    m_store.setValue("cluster_preferred_node", "|L damaged");
    EXPECT_THAT(addresses(), IsEmpty());
    m_settings.setClusterNodesChooseMethod("random");
    EXPECT_TRUE(harlen::storeCluster(m_settings, config()));
    EXPECT_THAT(addresses(), UnorderedElementsAre("n1:443", "n2:443"));
}

TEST_F(Cluster, noticesWhatIsNew) {
    wire::HarlenClientConfig news = config();
    const auto isNews = [&] { return harlen::storeCluster(m_settings, news); };
    EXPECT_TRUE(isNews());
    EXPECT_FALSE(isNews());
    news.clusterNodes.value()[1].isEnabled = false;
    EXPECT_TRUE(isNews());
    news.clusterNodes.value()[1].canonicalHostname = "moved";
    EXPECT_TRUE(isNews());
    news.clusterPreferredNode.set(node(1, true));
    EXPECT_TRUE(isNews());
    news.clusterNodesChooseMethod.set("a_record");
    news.clusterNodesOptions.set({{"hostname", "any"}});
    EXPECT_TRUE(isNews());
    EXPECT_FALSE(isNews());
    EXPECT_THAT(addresses(), ElementsAre("n1:443", "any:443", "moved:443"));

    std::vector<RClusterNodeInfo>& nodes = news.clusterNodes.value();
    // Another order, another master and the same preferred node give the agent no reason to move,
    // so this isn't news. It is stored all the same, as the next check shows.
    std::ranges::reverse(nodes);
    nodes[0].isMaster = true;
    news.clusterPreferredNode.set(nodes[1]);
    EXPECT_FALSE(isNews()) << "the agent is well where it is";
    EXPECT_TRUE(m_settings.clusterNodes()[0].isMaster);
    news = {};
    EXPECT_TRUE(isNews());
    EXPECT_THAT(addresses(), IsEmpty());
}

TEST_F(Cluster, followsTheCompanyToAnotherAddress) {
    TestSite site{{"HOSTS", "old:443/second:443"}};
    harlen::storeCluster(m_settings, config());
    // Case doesn't matter, but the port does. In the second row a known host comes first; in the
    // third the old one is still there, but behind a new one.
    const struct {
        const char* hosts;
        bool doNodesCount;
    } cases[] = {{"OLD:443", true},
                 {"second:443/new:443", true},
                 {"new:443/old:443", false},
                 {"old:8443", false}};
    for (const auto& [hosts, doNodesCount] : cases) {
        site.set("HOSTS", hosts);
        EXPECT_EQ(std::ranges::count(addresses(), "n1:443"), doNodesCount) << hosts;
    }
    // The same nodes were stored under another address and didn't count here, so the agent has to
    // hear of them again.
    EXPECT_TRUE(harlen::storeCluster(m_settings, config())) << "they are news there";
    EXPECT_FALSE(harlen::storeCluster(m_settings, config()));

    m_store.deleteValue("cluster_site_hosts");  // an older build has stored them
    site.set("HOSTS", "new:443");
    EXPECT_THAT(addresses(), UnorderedElementsAre("n1:443", "n2:443", "new:443"));
}

TEST_F(Cluster, letsAgentsStayAmongEquals) {
    setenv("TZ", "UTC", 1);
    tzset();
    // The local variable hides the method of the same name, hence this->.
    wire::HarlenClientConfig config = this->config();
    for (uint32_t id = 3; id <= 9; ++id)
        config.clusterNodes.value().push_back(node(id, true, id % 2 ? 1 : 8));
    config.clusterNodes.value().push_back(node(10, false));
    harlen::storeCluster(m_settings, config);
    // n7 is one hour away, so it is an equal of the others by the random method but not by time
    // zone, where n1 and n2 are nearest. With a name to go by, only the name itself keeps the
    // agent.
    const struct {
        const char *method, *present;
        bool doesStay;
    } cases[] = {
        {"random", "n7:443", true},          {"random", "n10:443", false},
        {"timezone_offset", "n1:443", true}, {"timezone_offset", "n7:443", false},
        {"a_record", "n7:443", false},       {"a_record", "any:443", true},
    };
    for (const auto& [method, present, doesStay] : cases) {
        choose(method, {{"hostname", "any"}});
        EXPECT_EQ(addresses(present).front() == present, doesStay) << method << " " << present;
    }
}

}  // namespace
