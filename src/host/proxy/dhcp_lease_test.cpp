#include "host/proxy/dhcp_lease.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "host/testing.h"

using namespace std::string_literals;
using testing::ElementsAre;

namespace {

class DhcpLease : public testing::Test {
protected:
    DhcpLease() {
        m_machine.set({{"interfaces", {{{"name", "eth0"}, {"addresses", {"10.0.0.51/24"}}}}}});
    }

    host::TestHost m_machine;
};

std::string dhclientLease(const std::string& address, const std::string& option) {
    return "lease {\n  interface \"eth0\";\n  fixed-address " + address + ";\n  option " + option +
           ";\n  option routers 10.0.0.1;\n  expire 5 2026/12/25 15:45:40;\n}\n";
}

TEST_F(DhcpLease, isReadAsDhclientWritesIt) {
    const struct {
        const char *option, *url;
    } cases[] = {
        {R"(unknown-252 "http://pac/a?b=c")", "http://pac/a?b=c"},
        {R"(local-pac "http://pac/\012")", "http://pac/"},
        {"local-pac 68:74:74:70:3a:2f:2f:61:2f:a", "http://a/"},
        {R"(other "http://pac/")", ""},
    };
    m_machine.system("/etc/dhcp/dhclient.conf",
                     "option other code 25 = text;\noption local-pac code 252 = text;\n");
    for (const auto& [option, url] : cases) {
        m_machine.system("/var/lib/dhcp/dhclient.eth0.leases",
                         dhclientLease("10.0.0.51", R"(unknown-252 "http://before/")") +
                             dhclientLease("10.0.0.51", option));
        const auto urls = host::leasedPacUrls();
        EXPECT_EQ(urls.empty() ? "" : urls[0], url) << option;
        EXPECT_LE(urls.size(), 1u);
    }
    m_machine.system("/var/lib/dhcp/dhclient.eth0.leases",
                     dhclientLease("10.0.7.7", R"(unknown-252 "http://elsewhere/")"));
    EXPECT_THAT(host::leasedPacUrls(), ElementsAre());
}

TEST_F(DhcpLease, isReadAsDhcpcdKeepsIt) {
    const std::string head = std::string(16, 2) + "\x0A\0\0\x33"s + std::string(216, 0) + "c\x82Sc";
    const struct {
        std::string options, url;
    } cases[] = {
        {"\x35\1\5\0\xFC\x0Bhttp://pac/\xFF"s, "http://pac/"},
        {"\xFC\5http:\xFC\4//a/", "http://a/"},  // longer ones come in parts
        {"\xFF\xFC\7http://", ""},
        {"\x35", ""},
        {"\x35\xF0\xFC", ""},
    };
    for (const auto& [options, url] : cases) {
        m_machine.system("/var/lib/dhcpcd/eth0.lease", head + options);
        const auto urls = host::leasedPacUrls();
        EXPECT_EQ(urls.empty() ? "" : urls[0], url) << options;
    }
}

TEST_F(DhcpLease, isReadAsOthersWriteIt) {
    m_machine.system("/run/systemd/netif/leases/2",
                     "# This is private data. Do not parse.\nADDRESS=10.0.0.51\n"
                     "OPTION_252=687474703a2f2f612f0a\n");
    EXPECT_THAT(host::leasedPacUrls(), ElementsAre("http://a/"));
    m_machine.system("/run/NetworkManager/devices/2",
                     "[dhcp4]\ndhcp4.ip_address=10.0.0.51\ndhcp4.wpad=http://pac/wpad.dat\n");
    EXPECT_THAT(host::leasedPacUrls(), ElementsAre("http://pac/wpad.dat", "http://a/"));
}

}  // namespace
