#include "socket/service_name.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "host/testing.h"
#include "log/config.h"
#include "peers/dns.h"

using testing::ElementsAre;
using testing::UnorderedElementsAre;

namespace {

constexpr uint16_t srv = 33, cname = 5;
constexpr int noSuchName = 3, serverFailure = 2;

TEST(ServiceName, isReadByLabel) {
    const struct {
        const char *text, *name;
    } good[] = {
        {"_ldap._tcp.example.com", "_ldap._tcp.example.com"},
        {" _sip._udp.corp.local\t", "_sip._udp.corp.local"},
        {"_ldap._tcp.example.com:8443", "_ldap._tcp.example.com"},
    };
    for (const auto& test : good)
        EXPECT_EQ(CNetworkServiceName(test.text).toString(), test.name);

    for (const std::string text :
         {"", "ldap._tcp.example.com", "_._tcp.example.com", "_ldap._sctp.example.com",
          "_ldap._tcp", " _ldap._tcp. ", "_ldap._tcp.example.com:x"}) {
        try {
            CNetworkServiceName name(text);
            ADD_FAILURE() << text;
        } catch (const std::runtime_error& error) {
            EXPECT_EQ(error.what(),
                      "CNetworkServiceName::CNetworkServiceName -- invalid service hostname: '" +
                          text + "'");
        }
    }
}

class Resolve : public testing::Test {
protected:
    std::map<int, std::vector<std::string>> resolve(peers::DnsServer::Serve serve) {
        peers::DnsServer server(std::move(serve));
        m_machine.set({{"dnsServer", server.address()}});
        std::map<int, std::vector<std::string>> targets;
        for (const auto& [priority, hosts] : CNetworkServiceName(m_name).resolve()) {
            for (const net::HostPortPair& target : hosts)
                targets[priority].push_back(target.ToString());
        }
        return targets;
    }

    const std::string m_name = "_ldap._tcp.example.com";
    host::TestHost m_machine;
};

TEST_F(Resolve, ordersTargets) {
    const auto targets = resolve([&](const std::string& question, const auto& reply) {
        EXPECT_NE(question.find(peers::dnsName(m_name)), question.npos);
        reply(
            peers::dnsAnswer(question, {{m_name, cname, peers::dnsName("other.example")},
                                        {m_name, srv, peers::srvData(5, 0, 0, "")},
                                        {m_name, srv, peers::srvData(5, 0, 1, "a/b")},
                                        {m_name, srv, peers::srvData(20, 5, 1, "late.example")},
                                        {m_name, srv, peers::srvData(10, 0, 3, "b.example")},
                                        {m_name, srv, peers::srvData(10, 0, 4, "a.example")},
                                        {m_name, srv, peers::srvData(10, 1, 2, "weighty.example")},
                                        {m_name, srv, peers::srvData(20, 5, 5, "later.example")}}));
    });
    ASSERT_EQ(targets.size(), 2u);
    EXPECT_EQ(targets.begin()->first, 10);
    EXPECT_THAT(targets.at(10), ElementsAre("weighty.example:2", "b.example:3", "a.example:4"));
    EXPECT_THAT(targets.at(20), UnorderedElementsAre("late.example:1", "later.example:5"));
}

TEST_F(Resolve, choosesByWeight) {
    constexpr int questions = 200;
    int heavyFirst = 0;
    for (int i = 0; i < questions; ++i) {
        const auto targets = resolve([&](const std::string& question, const auto& reply) {
            reply(peers::dnsAnswer(question,
                                   {{m_name, srv, peers::srvData(10, 10, 1, "light.example")},
                                    {m_name, srv, peers::srvData(10, 30, 1, "heavy.example")}}));
        });
        heavyFirst += targets.at(10).front() == "heavy.example:1";
    }
    // 150 are to be expected. One run in a billion is out of these bounds.
    EXPECT_GT(heavyFirst, questions / 2 + 12);
    EXPECT_LT(heavyFirst, questions - 12);
}

TEST_F(Resolve, logsFailures) {
    const struct {
        peers::DnsServer::Serve serve;
        const char* text;
    } cases[] = {
        {[](const auto& question, const auto& reply) {
             reply(peers::dnsAnswer(question, {}, noSuchName));
         },
         "The DNS name does not exist."},
        {[](const auto& question, const auto& reply) { reply(peers::dnsAnswer(question, {})); },
         "There are no DNS records of this type."},
        {[](const auto& question, const auto& reply) {
             reply(peers::dnsAnswer(question, {}, serverFailure));
         },
         "The time allowed for the operation is over."},
    };
    for (const auto& test : cases) {
        const tavlo::Capture log(tavlo::Category::SOCK_RESOLV);
        EXPECT_TRUE(resolve(test.serve).empty());
        EXPECT_TRUE(log.contains("failed to lookup SRV record: " + m_name + " -- " + test.text));
    }
}

}  // namespace
