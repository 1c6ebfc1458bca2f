#pragma once

#include <string>

#include "net/connect_job.h"

// Connects to the appliance over one route and finds out whether it is there.
class ApplianceConnectJob : public net::ProxyConnectJob {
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
        : ProxyConnectJob(std::move(route), request.useTLS), m_request(std::move(request)) {}

    int Connect(int timeoutMs, const AbortFlag& abort) override;

private:
    int upgrade(const AbortFlag& abort);
    int ping(const AbortFlag& abort);

    const Request m_request;
};
