#include "wire/cluster_node.h"

#include <gmock/gmock.h>

#include <limits>

using testing::ElementsAre;

namespace {

TEST(RClusterNodeInfo, travelsAsText) {
    const RClusterNodeInfo node{.nodeID = 4294967295,
                                .isEnabled = true,
                                .canonicalHostname = "a;b",
                                .port = 443,
                                .isMaster = false,
                                .timezoneOffset = -5};
    const std::string text =
        "canonicalHostname=a\\;b;isEnabled=1;isMaster=0;nodeID=4294967295;port=443;"
        "timezoneOffset=-5";
    EXPECT_EQ(node.toString(), text);
    EXPECT_EQ(RClusterNodeInfo::fromString(text).toString(), text);
    EXPECT_EQ(
        RClusterNodeInfo::fromString("nodeID= 7x;isEnabled=true;isMaster=01;port=x").toString(),
        "canonicalHostname=;isEnabled=0;isMaster=0;nodeID=7;port=0;timezoneOffset=0");
}

std::vector<int> sorted(std::vector<int> offsets, int utcOffset) {
    std::vector<RClusterNodeInfo> nodes;
    for (int offset : offsets)
        nodes.emplace_back().timezoneOffset = offset;
    sortClusterNodesByTimezone(nodes, utcOffset);
    offsets.clear();
    for (const RClusterNodeInfo& node : nodes)
        offsets.push_back(node.timezoneOffset);
    return offsets;
}

TEST(RClusterNodeInfo, isSortedByTimezone) {
    EXPECT_THAT(sorted({9, -11}, 43200), ElementsAre(-11, 9)) << "across the date line";
    EXPECT_THAT(sorted({10, -3, 1}, -7200), ElementsAre(-3, 1, 10));
    constexpr int least = std::numeric_limits<int>::min(), most = std::numeric_limits<int>::max();
    EXPECT_THAT(sorted({least, most, 0}, 0), ElementsAre(0, most, least));
}

}  // namespace
