#pragma once

#include <string>
#include <vector>

#include "host/openssl.h"
#include "host/trust/certificate_trust.h"

namespace CSSPISSLSocket {

// Whether this machine's authorities vouch for a server's certificate, or else the given ones, for
// which the answer names no element.
host::ChainAnswer verifyCertificate(const host::ChainQuestion& question,
                                    const std::vector<std::string>& trusted);

// " (issuer: O=Acme, CN=Authority)"
std::string issuerText(const X509& certificate);
// "its certificate has been revoked (issuer: O=Acme, CN=Authority)"
std::string refusalText(const host::ChainAnswer& answer, const X509& certificate);

}  // namespace CSSPISSLSocket
