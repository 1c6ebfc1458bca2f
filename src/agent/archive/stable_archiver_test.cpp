#include "agent/archive/stable_archiver.h"

#include <gmock/gmock.h>

#include <random>

#include "agent/archive/archivers.h"
#include "log/testing.h"
#include "wire/testing.h"

using testing::HasSubstr;
using wire::HarlenClient;
using wire::HarlenClientConfig;

namespace harlen {
namespace {

const HarlenClientStableArchiver clientArchiver;
const HarlenClientConfigStableArchiver configArchiver;
const HarlenClientDeployTimeInfoStableArchiver deployArchiver;

template <class T>
dato::mo::AttributeSet<T> all() {
    dato::mo::AttributeSet<T> selection;
    selection.setAll();
    return selection;
}

template <class T>
std::string namesOfSet(const T& object) {
    dato::mo::AttributeSet<T> set;
    dato::mo::markSetAttributes(object, set);
    return set.toString();
}

TEST(StableArchives, holdTheSelectedAttributesThatAreSet) {
    HarlenClient client;
    client.computerName.set("WKS1");
    client.installMode.set(HarlenClientInstallMode::Service);
    client.isHeadless.set(false);
    client.uptime.set(3600);
    client.disk.set({{"a", "1"}, {"b", "2"}});
    client.publicIP.set({1, 2, 3, 4});  // has no key
    const std::string text = "cn=WKS1;disk=a=1\\;b=2;ih=0;im=service;up=3600";
    EXPECT_EQ(clientArchiver.save(client, all<HarlenClient>()), text);

    dato::mo::AttributeSet<HarlenClient> selection;
    EXPECT_EQ(clientArchiver.save(client, selection), "");
    selection.set(HarlenClient::i_uptime::ordinal);
    selection.set(HarlenClient::i_fqdn::ordinal);
    EXPECT_EQ(clientArchiver.save(client, selection), "up=3600");

    wire::HarlenClientDeployTimeInfo info;
    EXPECT_EQ(deployArchiver.save(info, all<wire::HarlenClientDeployTimeInfo>()), "");
    info.comments.set("a;b");
    info.maxOfflineSecs.set(0);
    EXPECT_EQ(deployArchiver.save(info, all<wire::HarlenClientDeployTimeInfo>()),
              "comments=a\\;b;maxOfflineSecs=0");
}

TEST(StableArchives, escapeWhatIsInsideTwice) {
    HarlenClientConfig config;
    config.activeHarlenClientCount.set(5);
    config.connectionType.set(HarlenClientConnectionType::Passive);
    config.statsUpdateAttributes.value().set(HarlenClient::i_computerName::ordinal);
    config.statsUpdateAttributes.value().set(HarlenClient::i_fqdn::ordinal);
    config.statsUpdateAttributes.value().set(HarlenClient::i_publicIP::ordinal);
    config.clusterNodes.set({{1, true, "node1", 443, false, -5}});
    EXPECT_EQ(configArchiver.save(config, all<HarlenClientConfig>()),
              R"(ahc=5;cn=canonicalHostname=node1\\\;isEnabled=1\\\;isMaster=0\\\;nodeID=1\\\;)"
              R"(port=443\\\;timezoneOffset=-5\;;ct=2;sattr=cn\;hn\;)");
}

// All that has a key comes back. Saving again shows what equality leaves aside.
TEST(StableArchives, readBack) {
    const std::string client = clientArchiver.save(wire::exampleClient(), all<HarlenClient>());
    EXPECT_EQ(clientArchiver.save(clientArchiver.load(client), all<HarlenClient>()), client);
    EXPECT_EQ(*clientArchiver.load(client).networkInterfaces,
              *wire::exampleClient().networkInterfaces);
    EXPECT_EQ(*clientArchiver.load(client).thumbnail, *wire::exampleClient().thumbnail);
    EXPECT_THAT(client, HasSubstr("adui=00112233445566778899aabbccddeeff;"));

    const std::string config =
        configArchiver.save(wire::exampleConfig(), all<HarlenClientConfig>());
    EXPECT_EQ(configArchiver.load(config), wire::exampleConfig());
    EXPECT_EQ(configArchiver.save(configArchiver.load(config), all<HarlenClientConfig>()), config);
}

TEST(StableArchives, setExactlyWhatTheTextNames) {
    const HarlenClientConfig config = configArchiver.load("ahc=5;ct=2;sattr=cn\\;hn\\;;new=1;ct=1");
    EXPECT_EQ(namesOfSet(config),
              "AttributeSet<wire::HarlenClientConfig> "
              "[statsUpdateAttributes,activeHarlenClientCount,connectionType]");
    EXPECT_EQ(*config.activeHarlenClientCount, 5u);
    EXPECT_EQ(*config.connectionType, HarlenClientConnectionType::Passive);
    EXPECT_EQ(config.statsUpdateAttributes->toString(),
              "AttributeSet<wire::HarlenClient> [computerName,fqdn]");

    EXPECT_EQ(configArchiver.load("sattr=cn\\;bogus\\;\\;").statsUpdateAttributes->toString(),
              "AttributeSet<wire::HarlenClient> [computerName]");
    EXPECT_TRUE(configArchiver.load("cpn=").clusterPreferredNode.isSet());
    EXPECT_FALSE(*configArchiver.load("cpn=").clusterPreferredNode);
    EXPECT_TRUE(configArchiver.load("cn=").clusterNodes->empty());
}

TEST(StableArchives, takeAnyTextForAValue) {
    for (const auto& [text, value] : std::map<std::string, uint64_t>{
             {"", 0}, {"abc", 0}, {" 30s", 30}, {"99999999999999999999", 18446744073709551615u}})
        EXPECT_EQ(*configArchiver.load("mrd=" + text).minimumReconnectDelay, value) << text;
    for (const auto& [text, value] :
         std::map<std::string, bool>{{"1", true}, {"0", false}, {"true", false}, {"", false}}) {
        const HarlenClientConfig config = configArchiver.load("ru=" + text);
        EXPECT_TRUE(config.restrictUserUninstall.isSet());
        EXPECT_EQ(*config.restrictUserUninstall, value) << text;
    }
    for (const char* code : {"-1", "4294967295"})
        EXPECT_EQ(int(*clientArchiver.load("ost=" + std::string(code)).operatingSystemType), -1);
    EXPECT_EQ(*clientArchiver.load("mpi=pu=alice").manualProxyInfo, ManualProxyInfo());
}

TEST(StableArchives, logWhatHasNoName) {
    tavlo::TestLog log;
    log.configure("[tavlo/test]\noutput=agent.log\ncategory.HARLEN_CLIENT=Warning\n");
    HarlenClient client;
    client.installMode.set(HarlenClientInstallMode(7));
    client.unavailableReason.set(HarlenClientUnavailableReason(-1));
    EXPECT_EQ(clientArchiver.save(client, all<HarlenClient>()), "im=unknown;ur=none");
    client = clientArchiver.load("im=Service;ur=;duid=no guid");
    EXPECT_EQ(*client.installMode, HarlenClientInstallMode::Unknown);
    EXPECT_TRUE(client.domainUniqueId.isSet());

    const std::string lines = testing::PrintToString(log.lines());
    for (const char* line : {"Ignoring harlen client install mode value: 7",
                             "Ignoring harlen client unavailable reason value: -1",
                             "Ignoring harlen client install mode: Service",
                             "Ignoring harlen client unavailable reason: \"",
                             "Failed to convert [no guid] to a guid successfully, error = "})
        EXPECT_THAT(lines, HasSubstr(line));
}

TEST(StableArchives, surviveDamage) {
    std::mt19937 random(1);
    const std::string alphabet = "\\=;:.-0123456789[]a\n";
    const std::string texts[] = {
        clientArchiver.save(wire::exampleClient(), all<HarlenClient>()),
        configArchiver.save(wire::exampleConfig(), all<HarlenClientConfig>()),
    };
    for (int round = 0; round < 3'000; ++round) {
        std::string text = texts[round % 2].substr(random() % 20);
        for (int i = 0; i < 5; ++i)
            text[random() % text.size()] = alphabet[random() % alphabet.size()];
        clientArchiver.load(text);
        configArchiver.load(text);
    }
}

}  // namespace
}  // namespace harlen
