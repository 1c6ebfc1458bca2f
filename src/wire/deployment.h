#pragma once

#include <string>

// Whether the agent was installed as a service and may act as one.
bool isServiceInstall();

// The name that this endpoint has given itself for the site's appliance, or nothing. The removal of
// an agent that was installed for the machine leaves it there, so that the appliance knows the
// machine again after a new installation; a user's own agent takes it along.
std::string readRegistryDiscoveryId();
bool writeRegistryDiscoveryId(const std::string& id);
