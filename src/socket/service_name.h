#pragma once

#include <map>
#include <string>
#include <vector>

#include "socket/host_port_pair.h"

// The name under which a domain tells in its DNS where a service is: "_ldap._tcp.example.com".
class CNetworkServiceName {
public:
    // White space around the name and a port behind it don't matter. Throws std::runtime_error for
    // a text that is no such name.
    explicit CNetworkServiceName(const std::string& text);

    const std::string& toString() const { return m_name; }

    // Asks the DNS server for the hosts, by priority: the lowest number goes first. Those of equal
    // priority are in the order in which to try them, which is another one each time: one of twice
    // the weight comes first twice as often. None when that fails, which is logged.
    std::map<int, std::vector<net::HostPortPair>> resolve() const;

private:
    std::string m_name;
};
