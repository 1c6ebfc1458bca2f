#pragma once

#include <string>

// Whether the agent was installed as a service and may act as one.
bool isServiceInstall();

// The name that this endpoint has given itself for the site's appliance, or nothing. It outlives
// the agent, so that the appliance knows the machine again after a new installation.
std::string readRegistryDiscoveryId();
bool writeRegistryDiscoveryId(const std::string& id);
