#pragma once

#include <optional>
#include <string>
#include <vector>

#include "host/error.h"
#include "host/wait.h"
#include "socket/proxy_server.h"

namespace net {

using ProxyServerList = std::vector<ProxyServer>;

struct FetchedScript {
    std::string text;
    bool isGenuine = true;  // TLS has shown whose it is, all the way
};

// Asks a proxy script which way an URL should go. The script is fetched for the first question, and
// again after one that took too long.
//
// A question may take half a minute, and the name of a dead server longer than that. Once the flag
// is set the others return within a quarter second.
class ProxyResolver {
public:
    explicit ProxyResolver(const host::AbortFlag& abort) : m_abort(abort) {}

    // Empty: the network tells where its script is. Logging on there hands out a proof of who this
    // machine is, which a server can use elsewhere. So only an URL that the machine's administrator
    // has set may ask for it, and none to which that one's host leads.
    void SetPacURL(const std::string& url, bool mayLogOn = false);

    // The proxies to try for an URL of "http" or "https", in their order. Nothing when the script
    // can't tell, which is logged.
    std::optional<ProxyServerList> GetProxyForURL(const std::string& scheme,
                                                  const HostPortPair& destination,
                                                  const std::string& path = {});
    // Whether a stranger can't have answered for the script's server. For after an answer.
    bool isGenuine() const { return m_script && m_script->isGenuine; }

private:
    host::Result<std::string> evaluate(const std::string& url, const std::string& host);

    const host::AbortFlag& m_abort;
    std::string m_pacUrl;
    bool m_mayLogOn = false;
    std::optional<FetchedScript> m_script;
};

// Where the network keeps its script. ProxyScriptNotFound: it has none.
host::Result<std::string> detectPacUrl();

}  // namespace net
