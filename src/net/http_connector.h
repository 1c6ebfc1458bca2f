#pragma once

#include "net/connector.h"

// Tunnels through an HTTP proxy with CONNECT, and logs on when the proxy asks for it.
class CProxyHTTPCONNECT : public AProxy {
public:
    std::unique_ptr<CTCPSocket> connect(const net::HostPortPair& destination,
                                        const net::HostPortPair& proxy, int timeoutMs,
                                        const AbortFlag& abort) override;
};
