#pragma once

#include <openssl/x509_vfy.h>

#include <string>

#include "host/openssl.h"
#include "host/trust/certificate_trust.h"

// How certificates are checked, whatever they are for. For the other files of src/host only.
namespace host {

using CertificateStore = openssl::Owned<X509_STORE, X509_STORE_free>;

// Adds the certificates and revocation lists of all PEM files in a folder.
void addFolder(X509_STORE& store, const std::string& path);

// Whether a chain leads from the certificate to one of the store. The store's parameters say what
// else matters. `chain` gets it, or as much as there is of it.
ChainAnswer verifyChain(X509_STORE& store, X509* certificate, STACK_OF(X509) * others,
                        openssl::Certificates* chain = nullptr);

}  // namespace host
