#pragma once

#include "net/proxy_config.h"

namespace net {

// The proxy settings of each Firefox profile that the present user has.
ProxyConfigServices firefoxProxies();

}  // namespace net
