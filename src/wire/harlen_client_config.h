#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "wire/cluster_node.h"
#include "wire/harlen_client.h"

namespace wire {

// What the appliance tells the agent to do: what to report and how often, how to reconnect, which
// nodes the cluster has.
class HarlenClientConfig : public dato::mo::Record<HarlenClientConfig, 1120> {
public:
    HarlenClientConfig();
    HarlenClientConfig(const HarlenClientConfig&);
    HarlenClientConfig& operator=(const HarlenClientConfig&);
    ~HarlenClientConfig() override;

    // The ids 12 and 15 are gone.
    //
    // clang-format off
    //             name                          id  ordinal
    DATO_ATTRIBUTE(statsUpdateAttributes,         1,  0, dato::mo::AttributeSet<HarlenClient>);
    DATO_ATTRIBUTE(activeStatsUpdateInterval,     2,  1, clocks::Seconds);
    DATO_ATTRIBUTE(passiveStatsUpdateInterval,    3,  2, clocks::Seconds);
    DATO_ATTRIBUTE(totalHarlenClientCount,        4,  3, uint64_t);
    DATO_ATTRIBUTE(activeHarlenClientCount,       5,  4, uint64_t);
    DATO_ATTRIBUTE(minimumReconnectDelay,         6,  5, uint64_t);
    DATO_ATTRIBUTE(serverConnectionsPerSecond,    7,  6, uint64_t);
    DATO_ATTRIBUTE(droneRespawnInterval,          8,  7, uint64_t);
    DATO_ATTRIBUTE(proxyDetectInterval,           9,  8, uint64_t);
    DATO_ATTRIBUTE(restrictUserUninstall,        10,  9, bool);
    DATO_ATTRIBUTE(connectionType,               11, 10, HarlenClientConnectionType);
    DATO_ATTRIBUTE(maximumOfflineDays,           13, 11, uint64_t);
    DATO_ATTRIBUTE(serverPingFrequency,          14, 12, uint64_t);  // seconds
    DATO_ATTRIBUTE(vorlaNotificationEnabled,     16, 13, bool);
    DATO_ATTRIBUTE(vorlaAuthorizationEnabled,    17, 14, bool);
    DATO_ATTRIBUTE(vorlaScheduleEnabled,         18, 15, bool);
    DATO_ATTRIBUTE(clusterNodes,                 19, 16, std::vector<RClusterNodeInfo>);
    DATO_ATTRIBUTE(clusterNodesChooseMethod,     20, 17, std::string);
    DATO_ATTRIBUTE(clusterNodesOptions,          21, 18, TextMap);
    DATO_ATTRIBUTE(clusterPreferredNode,         22, 19, std::optional<RClusterNodeInfo>);
    DATO_ATTRIBUTE(serverConnectionThreshold,    23, 20, uint64_t);
    DATO_ATTRIBUTE(serverConnectionBalloon,      24, 21, uint64_t);
    DATO_ATTRIBUTE(serverConnectionCount,        25, 22, uint64_t);
    DATO_ATTRIBUTE(isClusteringSupported,        26, 23, bool);
    DATO_ATTRIBUTE(isAdHocSpawningEnabled,       27, 24, bool);
    DATO_ATTRIBUTE(callbackButtonHarlenClientId, 28, 25, std::string);
    DATO_ATTRIBUTE(callbackButtonProfileClock,   29, 26, int);
    // clang-format on
};

}  // namespace wire
