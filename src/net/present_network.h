#pragma once

#include <string>

// Neither looks at the networks that containers and virtual machines of this one have among
// themselves.

// Changes when the machine gets other addresses, in whatever order the system lists them.
std::string computeNetworkFingerprint();

// Whether there is any network at all.
bool isNetworkThere();
