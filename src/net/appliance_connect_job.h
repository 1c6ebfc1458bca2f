#pragma once

#include <functional>
#include <string>

#include "net/connect_job.h"
#include "net/connector.h"
#include "net/proxy_candidate.h"
#include "socket/http_request.h"

// Connects to the appliance over one route, in up to three steps: a TCP connection to it, through
// the proxy if the route has one; TLS on top of that; and the question whether the appliance is
// there. It says nothing to a peer that can't prove to be the destination.
class ApplianceConnectJob : public net::ConnectJob {
public:
    enum Purpose {
        Plain,    // nothing is sent: the socket is for the caller's own requests
        Upgrade,  // the appliance changes to another protocol, whose first byte is the next to read
        Ping,     // only a test: there is no socket afterwards
    };
    struct Request {
        Purpose purpose = Plain;
        bool useTLS = true;
        std::string protocol = {};  // to upgrade to
    };

    ApplianceConnectJob(ProxyCandidate route, Request request)
        : m_route(std::move(route)), m_request(std::move(request)) {}

    int Connect(const host::Wait& wait) override;

    const ProxyCandidate& route() const { return m_route; }

    // Why it failed, in words for administrators. Of several attempts the one that came furthest
    // tells most; one that only lacks a password tells more than a stranger on another way.
    struct Trouble {
        enum Progress { Nowhere, FromHere, ToProxy, ToServer, ToCertificate, ToPassword, ToAnswer };
        Progress progress = Nowhere;
        std::string reason = {};  // empty: it was cancelled
    };
    const Trouble& trouble() const { return m_trouble; }

private:
    int openTunnel(const host::Wait& wait);
    int startTLS(const host::Wait& wait);
    int upgrade(const host::AbortFlag& abort);
    int ping(const host::AbortFlag& abort);
    // The function says what is wrong with the answer, if anything.
    int ask(CHTTPRequest& request, const host::AbortFlag& abort,
            const std::function<std::string(const CHTTPResponse&)>& flawOf);

    void explain(const net::Tunnel& tunnel);
    void explain(Trouble::Progress progress, const std::string& reason);

    const ProxyCandidate m_route;
    const Request m_request;
    net::AskProxy m_askProxy;  // of the tunnel
    std::string m_issuer;      // see COpenSSLSocket::issuer()
    Trouble m_trouble;
};
