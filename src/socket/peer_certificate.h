#pragma once

#include <string>
#include <vector>

namespace CSSPISSLSocket {

// Whether this machine's authorities vouch for a server's certificate, or else the given ones.
// Certificates are in binary form (DER). Without `checkPeerIdentity` any name will do, and with
// `ignoreDate` any date.
bool verifyCertificate(const std::string& peer, const std::vector<std::string>& intermediates,
                       const std::vector<std::string>& trusted, bool checkPeerIdentity,
                       const std::string& hostName, bool strictRevocation, bool ignoreDate = false);

}  // namespace CSSPISSLSocket
