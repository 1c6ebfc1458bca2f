#include "wire/cluster_node.h"

#include <algorithm>
#include <cstdlib>

#include "text/escaped_text.h"
#include "text/strings.h"

std::string RClusterNodeInfo::toString() const {
    return mapToEscapedText({
        {"nodeID", std::to_string(nodeID)},
        {"isEnabled", std::to_string(isEnabled)},
        {"canonicalHostname", canonicalHostname},
        {"port", std::to_string(port)},
        {"isMaster", std::to_string(isMaster)},
        {"timezoneOffset", std::to_string(timezoneOffset)},
    });
}

RClusterNodeInfo RClusterNodeInfo::fromString(std::string_view text) {
    auto values = escapedTextToMap(text);
    return {
        .nodeID = stringToNumber<uint32_t>(values["nodeID"]),
        .isEnabled = values["isEnabled"] == "1",
        .canonicalHostname = values["canonicalHostname"],
        .port = stringToNumber<uint32_t>(values["port"]),
        .isMaster = values["isMaster"] == "1",
        .timezoneOffset = stringToInt(values["timezoneOffset"]),
    };
}

int64_t timezoneDistance(const RClusterNodeInfo& node, int utcOffset) {
    constexpr int64_t hour = 3600, day = 24 * hour;
    const int64_t here = utcOffset, there = node.timezoneOffset * hour;
    const int64_t acrossTheDateLine = here <= 0 ? here + day : here - day;
    return std::min(std::abs(there - here), std::abs(there - acrossTheDateLine));
}

void sortClusterNodesByTimezone(std::vector<RClusterNodeInfo>& nodes, int utcOffset) {
    std::ranges::sort(
        nodes, {}, [&](const RClusterNodeInfo& node) { return timezoneDistance(node, utcOffset); });
}
