#include "socket/peer_certificate.h"

#include "host/openssl.h"
#include "host/trust/certificate_trust.h"
#include "log/log.h"

namespace CSSPISSLSocket {

namespace {

bool areCertificates(const std::vector<std::string>& certificates, const char* kind) {
    constexpr host::ErrorCode undecodable = host::Error::Undecodable;
    const host::openssl::ErrorScope errors;
    for (const std::string& certificate : certificates) {
        if (host::openssl::decode<host::openssl::Certificate>(d2i_X509, certificate))
            continue;
        LOGF(SOCK, FATAL_ERROR, "SSPI: Unable to parse %s certificate - 0x%x (%d)", kind,
             undecodable, int(undecodable));
        return false;
    }
    return true;
}

}  // namespace

bool verifyCertificate(const std::string& peer, const std::vector<std::string>& intermediates,
                       const std::vector<std::string>& trusted, bool checkPeerIdentity,
                       const std::string& hostName, bool strictRevocation, bool ignoreDate) {
    TRACE(SOCK, DBG2, "CSSPISSLSocket::verifyCertificate");
    if (peer.empty()) {
        LOG(SOCK, FATAL_ERROR) << "SSPI: Invalid peer certificate to parse";
        return false;
    }
    if (!areCertificates({peer}, "peer") || !areCertificates(intermediates, "intermediate") ||
        !areCertificates(trusted, "trusted"))
        return false;

    host::ChainQuestion question{peer, intermediates, {}, strictRevocation, ignoreDate};
    if (checkPeerIdentity) {
        LOG(SOCK, DBG1) << "SSPI: Verifying peer identity as " << hostName;
        question.hostName = hostName;
    }
    host::ErrorCode result = host::checkChain(question);
    LOG(SOCK, DBG3) << "SSPI: Chain result: " << result;
    if (result == host::Error::RootUntrusted && !trusted.empty()) {
        const host::ErrorCode second = host::checkChain(question, trusted);
        if (second == 0) {
            LOG(SOCK, DBG1) << "SSPI: Application trusts applied";
            result = 0;
        } else {
            LOG(SOCK, DBG1) << "SSPI: Application trust failed";
            LOGF(SOCK, DBG1, "SSPI: \tPolicy status - E %u (%#X)", second, second);
        }
    }
    if (result == 0) {
        LOG(SOCK, DBG1) << "SSPI: Successfully validated peer";
        return true;
    }
    LOG(SOCK, FATAL_ERROR) << "SSPI: Verification failed";
    LOGF(SOCK, FATAL_ERROR, "SSPI: \tPolicy status - E %u (%#X)", result, result);
    return false;
}

}  // namespace CSSPISSLSocket
