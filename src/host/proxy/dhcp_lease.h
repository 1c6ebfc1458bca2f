#pragma once

#include <string>
#include <vector>

namespace host {

// Where the DHCP servers of the networks that this machine is in keep their proxy scripts (option
// 252), as dhclient, dhcpcd, systemd-networkd and NetworkManager have noted it. Many servers name
// none.
std::vector<std::string> leasedPacUrls();

}  // namespace host
