#pragma once

#include <compare>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// One appliance of a cluster. The id alone tells nodes apart.
struct RClusterNodeInfo {
    uint32_t nodeID = 0;
    bool isEnabled = false;
    std::string canonicalHostname;
    uint32_t port = 0;
    bool isMaster = false;
    int32_t timezoneOffset = 0;  // hours, positive east of UTC

    bool operator==(const RClusterNodeInfo& other) const { return nodeID == other.nodeID; }
    auto operator<=>(const RClusterNodeInfo& other) const { return nodeID <=> other.nodeID; }

    // "canonicalHostname=node1;isEnabled=1;...". What a text lacks reads as 0, false or empty.
    std::string toString() const;
    static RClusterNodeInfo fromString(std::string_view text);
};

// In seconds, from the one that is so many ahead of UTC.
int64_t timezoneDistance(const RClusterNodeInfo& node, int utcOffset);

// Puts the nodes first whose time zone is nearest to the one that is so many seconds ahead of UTC.
void sortClusterNodesByTimezone(std::vector<RClusterNodeInfo>& nodes, int utcOffset);
