#pragma once

#include "net/proxy_config.h"

namespace net {

// What all users of this machine have entered, also those who aren't logged on: first up to ten
// scripts, then up to ten proxies. For the service, as only root can read it all.
ProxyConfigServices proxiesOfAllUsers();

}  // namespace net
