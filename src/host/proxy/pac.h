#pragma once

#include <string>
#include <string_view>

#include "host/error.h"
#include "host/wait.h"

namespace host {

// What a proxy script (PAC) says about a URL: the proxies to try in their order, written as
// "proxy:8080;socks5://other:1080;direct://". Empty: none is needed.
//
// The script may be anybody's, so another program runs it, as nobody when this one is root:
// `harlen-pac`, in the same folder. It gets 5 s of processor time, 20 s in all and 256 MiB.
//
// RequestTimedOut: it took longer, ProxyScriptFailed: it failed or its answer makes no sense.
Result<std::string> evaluatePac(std::string_view script, std::string_view url,
                                std::string_view host, Wait wait);

}  // namespace host
