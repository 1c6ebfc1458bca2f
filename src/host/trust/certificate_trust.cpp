/*
 * Decides whether a TLS server's certificate is to be trusted, in up to two passes over one store.
 * The first builds the chain, with downloaded intermediates where some are missing, and checks
 * purpose, name and dates. Only if it succeeds and revocation matters are lists added and the
 * chain verified again, with a callback that says which missing lists are excused. The store is
 * changed on the way, so each question gets a new one.
 */
#include "host/trust/certificate_trust.h"

#include <openssl/x509v3.h>

#include "host/root.h"
#include "host/trust/certificate_chain.h"
#include "host/trust/fetched.h"

using namespace std::chrono_literals;

namespace host {

namespace {

using openssl::Certificate;

Certificate certificateOf(const std::string& bytes) {
    return openssl::decode<Certificate>(d2i_X509, bytes);
}

bool expectName(X509_VERIFY_PARAM* parameters, const std::string& name) {
    X509_VERIFY_PARAM_set_hostflags(parameters, X509_CHECK_FLAG_NO_PARTIAL_WILDCARDS);
    return !name.empty() && (X509_VERIFY_PARAM_set1_ip_asc(parameters, name.c_str()) ||
                             X509_VERIFY_PARAM_set1_host(parameters, name.data(), name.size()));
}

// Nobody above it could revoke the certificate that the trust rests on.
int excuseRootWithoutList(int valid, X509_STORE_CTX* context) {
    // With server, middle and root the root has depth 2, and 2 + 1 is the length of the chain. A
    // list missing for the middle one, at depth 1, isn't excused.
    const int depth = X509_STORE_CTX_get_error_depth(context);
    return valid || (X509_STORE_CTX_get_error(context) == X509_V_ERR_UNABLE_TO_GET_CRL &&
                     depth + 1 == sk_X509_num(X509_STORE_CTX_get0_chain(context)));
}

// Excuses only lists that are absent or out of date. Any other error, a revoked certificate above
// all, keeps its verdict.
int excuseMissingList(int valid, X509_STORE_CTX* context) {
    const int error = X509_STORE_CTX_get_error(context);
    if (error != X509_V_ERR_UNABLE_TO_GET_CRL && error != X509_V_ERR_CRL_HAS_EXPIRED &&
        error != X509_V_ERR_CRL_NOT_YET_VALID)
        return valid;
    X509_STORE_CTX_set_error(context, X509_V_OK);
    return 1;
}

void addLists(X509_STORE& store, const STACK_OF(X509) & chain, const ChainQuestion& question) {
    addFolder(store, machineRoot() + "trust/revoked");
    if (!question.fetch)
        return;
    // Where lists may be missing, addresses that gave none are left alone for an hour, so that
    // connections seldom wait for them; where a list is required, only for a minute.
    const bool mayBeMissing = question.revocation == Revocation::Heeded;
    for (const RevocationList& list : listsFor(chain, question.fetch, mayBeMissing ? 1h : 1min))
        X509_STORE_add_crl(&store, list.get());
}

// Verifies the chain with the intermediate certificates that are missing.
ChainAnswer completeChain(X509_STORE& trusted, X509* certificate, STACK_OF(X509) * others,
                          const Fetch& fetch, openssl::Certificates& chain) {
    // Bounds the downloads, as each issuer may name a further one: at most four are added, with a
    // verification after each.
    constexpr int most = 4;
    for (int fetched = 0;; ++fetched) {
        const ChainAnswer answer = verifyChain(trusted, certificate, others, &chain);
        if (answer.code != Error::RootUntrusted || !fetch || !chain || fetched == most)
            return answer;
        // The chain ends at the certificate whose issuer wasn't found, so that is the one to ask
        // about.
        X509* const last = sk_X509_value(chain.get(), sk_X509_num(chain.get()) - 1);
        const Certificate issuer = issuerOf(*last, fetch);
        // The stack takes a reference of its own, since `issuer` lets go of its at the end of the
        // round. What is added stays in `others` for the check of revocation.
        if (!issuer || !X509_add_cert(others, issuer.get(), X509_ADD_FLAG_UP_REF))
            return answer;
    }
}

ChainAnswer check(const ChainQuestion& question, X509_STORE& trusted) {
    const Certificate certificate = certificateOf(question.certificate);
    if (!certificate)
        return {Error::RootUntrusted};
    const openssl::Certificates others(sk_X509_new_null());
    for (const std::string& bytes : question.intermediates) {
        const Certificate other = certificateOf(bytes);
        if (!other || !X509_add_cert(others.get(), other.get(), X509_ADD_FLAG_UP_REF))
            return {Error::RootUntrusted};
    }

    // These settings must be in the store before completeChain, because each verification copies
    // them when it begins.
    if (question.ignoreDate)
        X509_STORE_set_flags(&trusted, X509_V_FLAG_NO_CHECK_TIME);
    X509_STORE_set_purpose(&trusted, X509_PURPOSE_SSL_SERVER);
    if (question.hostName && !expectName(X509_STORE_get0_param(&trusted), *question.hostName))
        return {Error::NameMismatch};

    openssl::Certificates chain;
    const ChainAnswer answer =
        completeChain(trusted, certificate.get(), others.get(), question.fetch, chain);
    if (!answer.isTrusted() || question.revocation == Revocation::Ignored)
        return answer;
    addLists(trusted, *chain, question);
    // CRL_CHECK alone would look up only the server's own certificate; CRL_CHECK_ALL extends that
    // to the whole chain.
    X509_STORE_set_flags(&trusted, X509_V_FLAG_CRL_CHECK | X509_V_FLAG_CRL_CHECK_ALL);
    X509_STORE_set_verify_cb(&trusted, question.revocation == Revocation::Heeded
                                           ? excuseMissingList
                                           : excuseRootWithoutList);
    return verifyChain(trusted, certificate.get(), others.get());
}

}  // namespace

ChainAnswer checkChain(const ChainQuestion& question) {
    const openssl::ErrorScope errors;
    const CertificateStore roots(X509_STORE_new());
    // If the file can't be loaded the store stays empty, and no chain finds a root.
    X509_STORE_load_file(roots.get(), systemPath("/etc/ssl/certs/ca-certificates.crt").c_str());
    return check(question, *roots);
}

ChainAnswer checkChain(const ChainQuestion& question, const std::vector<std::string>& trusted) {
    const openssl::ErrorScope errors;
    const CertificateStore store(X509_STORE_new());
    // Lets a chain end at a given certificate that isn't self-signed, such as an authority in the
    // middle.
    X509_STORE_set_flags(store.get(), X509_V_FLAG_PARTIAL_CHAIN);
    for (const std::string& bytes : trusted) {
        // One entry that can't be decoded refuses the question, even if another would have
        // sufficed.
        if (!X509_STORE_add_cert(store.get(), certificateOf(bytes).get()))
            return {Error::RootUntrusted};
    }
    return check(question, *store);
}

}  // namespace host
