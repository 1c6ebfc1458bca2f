#pragma once

#include <string>
#include <vector>

#include "agent/common/settings.h"
#include "agent/core/connection_plan.h"
#include "wire/harlen_client_config.h"

// The appliances that work together as a cluster.
namespace harlen {

// Keeps what the appliance says of them. True when the agent may have to go to another one now.
bool storeCluster(HarlenClientSettings& settings, const wire::HarlenClientConfig& config);

struct Choice {
    std::vector<Appliance> appliances;  // the best first
    bool isOpen = false;                // DNS was to choose, and hasn't named anybody yet
};

// Puts all in order that the agent may connect to, which may need a DNS server.
//
// The cluster's nodes come first: the preferred one, then what a name leads to if they are chosen
// by one, then all, those in the nearest time zone first if that is wanted. Equal ones are in
// random order, so that the agents spread, but one that is connected finds its own appliance before
// these. The hosts of the site follow, and the nodes that are switched off.
//
// When an installer has brought a new address for the company, the nodes of the old one don't
// count.
Choice drawAppliances(const HarlenClientSettings& settings, const std::string& connectedTo = {});

}  // namespace harlen
