#pragma once

#include <chrono>
#include <vector>

#include "host/openssl.h"
#include "host/trust/certificate_trust.h"

// What certificates name by an address in the network: the lists of what their issuers have
// revoked, and the certificates of these. It is kept in memory for as long as it is valid. For the
// other files of src/host only.
namespace host {

using RevocationList = openssl::Owned<X509_CRL, X509_CRL_free>;

using Fetch = decltype(ChainQuestion::fetch);

// For all certificates of a chain. Those that can't be had aren't asked for again during the pause.
std::vector<RevocationList> listsFor(const STACK_OF(X509) & chain, const Fetch& fetch,
                                     std::chrono::minutes pause);
openssl::Certificate issuerOf(X509& certificate, const Fetch& fetch);

}  // namespace host
