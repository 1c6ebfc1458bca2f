/*
 * Runs a single verification by OpenSSL and turns its outcome into a ChainAnswer. The caller
 * prepares the store with certificates, flags, purpose and callback; a context made from it takes
 * these over, and the time and the least strength of keys are added here. Lists from a folder have
 * to be in the store before the verification starts.
 */
#include "host/trust/certificate_chain.h"

#include <algorithm>
#include <chrono>
#include <filesystem>

#include "host/clock.h"

namespace fs = std::filesystem;

namespace host {

namespace {

// What isn't named here, such as a wrong purpose or a lack of memory, ends as ChainIncomplete, so
// an unknown error never counts as trust.
ErrorCode codeOf(int error) {
    switch (error) {
        case X509_V_OK:
            return Error::None;
        case X509_V_ERR_UNABLE_TO_GET_ISSUER_CERT:
        case X509_V_ERR_UNABLE_TO_GET_ISSUER_CERT_LOCALLY:
        case X509_V_ERR_UNABLE_TO_VERIFY_LEAF_SIGNATURE:
        case X509_V_ERR_DEPTH_ZERO_SELF_SIGNED_CERT:
        case X509_V_ERR_SELF_SIGNED_CERT_IN_CHAIN:
        case X509_V_ERR_CERT_CHAIN_TOO_LONG:
            return Error::RootUntrusted;
        case X509_V_ERR_CERT_HAS_EXPIRED:
        case X509_V_ERR_CERT_NOT_YET_VALID:
            return Error::Expired;
        case X509_V_ERR_HOSTNAME_MISMATCH:
        case X509_V_ERR_IP_ADDRESS_MISMATCH:
            return Error::NameMismatch;
        case X509_V_ERR_CERT_REVOKED:
            return Error::Revoked;
        case X509_V_ERR_UNABLE_TO_GET_CRL:
        case X509_V_ERR_CRL_SIGNATURE_FAILURE:
        case X509_V_ERR_CRL_HAS_EXPIRED:
        case X509_V_ERR_CRL_NOT_YET_VALID:
            return Error::RevocationUnknown;
        default:
            return Error::ChainIncomplete;
    }
}

}  // namespace

void addFolder(X509_STORE& store, const std::string& path) {
    // A folder that is missing or can't be read adds nothing; the error code keeps the iteration
    // from throwing.
    std::error_code error;
    for (fs::directory_iterator entry(path, error), end; !error && entry != end;
         entry.increment(error)) {
        if (entry->path().extension() == ".pem")
            X509_STORE_load_file(&store, entry->path().c_str());
    }
}

ChainAnswer answerOf(int libraryError, int element) {
    return {codeOf(libraryError), element, X509_verify_cert_error_string(libraryError)};
}

ChainAnswer verifyChain(X509_STORE& store, X509* certificate, STACK_OF(X509) * others,
                        openssl::Certificates* chain) {
    const openssl::Owned<X509_STORE_CTX, X509_STORE_CTX_free> context(X509_STORE_CTX_new());
    if (!context || !X509_STORE_CTX_init(context.get(), &store, certificate, others))
        return answerOf(X509_V_ERR_OUT_OF_MEM);
    constexpr int levelOfTls = 2;  // refuses keys and digests that are too weak
    X509_VERIFY_PARAM* const parameters = X509_STORE_CTX_get0_param(context.get());
    X509_VERIFY_PARAM_set_auth_level(parameters, levelOfTls);
    const auto now = std::chrono::floor<std::chrono::seconds>(wallTime());
    // A time that is set wins over X509_V_FLAG_NO_CHECK_TIME in OpenSSL, so setting it regardless
    // would bring the date check back.
    if (!(X509_VERIFY_PARAM_get_flags(parameters) & X509_V_FLAG_NO_CHECK_TIME))
        X509_VERIFY_PARAM_set_time(parameters, now.count());
    const bool isTrusted = X509_verify_cert(context.get()) == 1;
    // Done before the result is looked at, since a caller needs the incomplete chain to find out
    // whose issuer is missing. The caller owns what it gets.
    if (chain)
        chain->reset(X509_STORE_CTX_get1_chain(context.get()));
    if (!isTrusted)
        return answerOf(X509_STORE_CTX_get_error(context.get()),
                        X509_STORE_CTX_get_error_depth(context.get()));
    const int length = sk_X509_num(X509_STORE_CTX_get0_chain(context.get()));
    // The element just below the trusted end: for server, middle and root it is 3 - 2 = 1, the
    // middle one. A chain of one trusted certificate gives 0.
    return answerOf(X509_V_OK, std::max(length - 2, 0));
}

}  // namespace host
