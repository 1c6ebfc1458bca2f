#pragma once

#include "wire/harlen_client_config.h"

// Records with a value in every kind of attribute, for tests and benchmarks.
namespace wire {

inline RClusterNodeInfo exampleNode() {
    return {
        .nodeID = 4294967295,
        .isEnabled = true,
        .canonicalHostname = "node;1=\\",
        .port = 443,
        .isMaster = false,
        .timezoneOffset = -5,
    };
}

inline HarlenClient exampleClient() {
    HarlenClient client;
    client.name.set("Lab|7\t=");
    client.vorlaGroupId.set(VorlaGroupId::fromString("vorla_group:shared:07"));
    client.computerName.set("WKS1");
    client.createdTimestamp.set(1700000000);
    client.isSessionStarted.set(false);
    client.sessionMembers.set({{"ada", "1"}, {"", "]"}});
    client.lastSearchHash.set(18446744073709551615u);
    client.fennorVersion.set({"22.3.1", "r5", "2024-01-02"});
    client.installMode.set(HarlenClientInstallMode::Service);
    client.installId.set({7});
    client.isQuiet.set(QuietMode::fromInt(2));
    client.currentConnectionType.set(HarlenClientConnectionType::Passive);
    client.fqdn.set("");
    client.unavailableReason.set(HarlenClientUnavailableReason::Disabled);
    client.thumbnail.set(std::string("\0\xFF;\n\x7F", 5));
    client.operatingSystemType.set(CEnvironment::Windows10);
    client.networkInterfaces.set({{
        .name = "eth0",
        .ipAddress = {10, 0, 16, 7},
        .broadcastAddress = {10, 0, 31, 255},
        .prefixLength = 20,
        .subnetAddress = {10, 0, 16, 0},
        .hardwareAddress = {0, 0x1A, 0x2B, 0x3C, 0x4D, 0x5E},
        .gatewayAddress = {10, 0, 16, 1},
        .gatewayHardwareAddress = {0, 1, 2, 3, 4, 5},
    }});
    client.publicIP.set({192, 0, 2, 1});
    client.disk.set({{"/", "40"}, {"/home", "71"}});
    client.uptime.set(-3600);
    client.uniqueId.set(CGuid::fromString("00112233-4455-6677-8899-aabbccddeeff"));
    client.manualProxyInfo.set({net::ProxyServer::FromString("socks5://::1"), "ada", "Pa=s;S"});
    return client;
}

inline HarlenClientConfig exampleConfig() {
    HarlenClientConfig config;
    config.statsUpdateAttributes.value().set(HarlenClient::i_computerName::ordinal);
    config.statsUpdateAttributes.value().set(HarlenClient::i_fqdn::ordinal);
    config.activeStatsUpdateInterval.set(600);
    config.activeHarlenClientCount.set(5);
    config.restrictUserUninstall.set(true);
    config.connectionType.set(HarlenClientConnectionType::Passive);
    config.clusterNodes.set({exampleNode(), {}});
    config.clusterNodesOptions.set({{"hostname", "a;b"}});
    config.clusterPreferredNode.set(exampleNode());
    config.callbackButtonProfileClock.set(-3);
    return config;
}

}  // namespace wire
