#pragma once

#include <string>

// Changes when the machine gets other addresses, in whatever order the system lists them.
std::string computeNetworkFingerprint();

// Whether there is any network at all.
bool isNetworkThere();
