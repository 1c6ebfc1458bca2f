#pragma once

#include <string>
#include <vector>

#include "host/trust/certificate_trust.h"

namespace CSSPISSLSocket {

// Whether this machine's authorities vouch for a server's certificate, or else the given ones.
// Certificates are in binary form (DER). Without `checkPeerIdentity` any name will do, and with
// `ignoreDate` any date.
host::ChainAnswer verifyCertificate(const std::string& peer,
                                    const std::vector<std::string>& intermediates,
                                    const std::vector<std::string>& trusted, bool checkPeerIdentity,
                                    const std::string& hostName, bool strictRevocation,
                                    bool ignoreDate = false);

// "its certificate has been revoked (issuer: O=Acme, CN=Authority)"
std::string refusalText(const host::ChainAnswer& answer, const X509& certificate);

}  // namespace CSSPISSLSocket
