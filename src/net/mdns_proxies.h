#pragma once

#include "net/proxy_config.h"

namespace net {

// Asks the local networks, for at least two seconds, which proxies they have for this company. The
// two with the lowest weights.
ProxyConfigServices mdnsProxies();

}  // namespace net
