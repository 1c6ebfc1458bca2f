#pragma once

#include <map>
#include <string>

#include "wire/fennor_version.h"

namespace FennorUpgradeLogic {

// Whether an agent has to ask the appliance for another build. The patches say, for each platform
// that has one, which revision the appliance wants there; it may differ from the appliance's own.
bool shouldUpgrade(const FennorVersion& serverVersion, const FennorVersion& clientVersion,
                   const std::map<std::string, std::string>& patches,
                   const std::string& platformId);

}  // namespace FennorUpgradeLogic
