#pragma once

#include <vector>

#include "host/openssl.h"
#include "host/trust/certificate_trust.h"

// What certificates name by an address in the network: the lists of what their issuers have
// revoked, and the certificates of these. It is kept in memory for as long as it is valid, and what
// can't be had isn't asked for again within a minute. For the other files of src/host only.
namespace host {

using RevocationList = openssl::Owned<X509_CRL, X509_CRL_free>;

using Fetch = decltype(ChainQuestion::fetch);

std::vector<RevocationList> listsFor(const X509& certificate, const X509& issuer,
                                     const Fetch& fetch);
openssl::Certificate issuerOf(X509& certificate, const Fetch& fetch);

}  // namespace host
