#pragma once

#include "agent/common/settings.h"
#include "net/connection_factory.h"

namespace dharl {

// Takes over what the installation has left for the agent in the settings: its key, a proxy, and
// how the endpoint is to be filed. Does nothing when that has been done. Of what an upgrade has
// left it takes only the password of a proxy, as the same may be in the installer of each release.
void transferDeployTimeInfo(harlen::HarlenClientSettings& settings, CConnectionFactory& factory);

}  // namespace dharl
