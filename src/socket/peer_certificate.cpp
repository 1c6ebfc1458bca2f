/*
 * Decides whether a server's certificate is to be trusted, and words the reason when it isn't.
 * verifyCertificate first makes sure that all certificates can be decoded, then asks
 * host::checkChain with the machine's own authorities. The given certificates get their turn only
 * if no trusted root was found. A caller that gets a refusal can pass the answer on to
 * refusalText, which joins the reason with the issuer.
 */
#include "socket/peer_certificate.h"

#include "log/log.h"
#include "platform/date_time.h"
#include "text/utf.h"

namespace CSSPISSLSocket {

namespace {

// Decodes just to see whether it works and keeps nothing. An empty list passes, so a server
// without intermediates isn't refused for it.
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

// The value after C is -1 when the answer names no element of the chain, and 0 otherwise.
void logPolicyStatus(tavlo::Level level, const host::ChainAnswer& answer) {
    if (tavlo::isEnabled(tavlo::Category::SOCK, level))
        tavloPrintf(tavlo::Category::SOCK, level,
                    "SSPI: \tPolicy status - E %u (%#X) - C %d - E %d", answer.code, answer.code,
                    answer.element < 0 ? -1 : 0, answer.element);
}

// What is wrong with the certificates themselves, whomever they are shown for.
uint32_t chainStatusOf(host::ErrorCode code) {
    switch (code) {
        case host::Error::Expired:
            return 0x1;
        case host::Error::Revoked:
            return 0x4;
        case host::Error::RootUntrusted:
            return 0x20;
        case host::Error::RevocationUnknown:
            return 0x40;
        case host::Error::ChainIncomplete:
            return 0x10000;
        default:
            return 0;
    }
}

// The question is taken by value, so the change to its revocation mode doesn't reach the caller's.
bool isIssuedByTrusted(host::ChainQuestion question, const std::vector<std::string>& trusted) {
    if (question.revocation == host::Revocation::LookedUp)
        question.revocation = host::Revocation::Heeded;  // as by the connection's own check
    const host::ChainAnswer answer = host::checkChain(question, trusted);
    if (!answer.isTrusted()) {
        LOG(SOCK, DBG1) << "SSPI: Application trust failed";
        logPolicyStatus(tavlo::Level::DBG1, answer);
        return false;
    }
    for (int i = 0; i <= answer.element; ++i)
        LOG(SOCK, DBG1) << "SSPI: Evaluating cert " << i;
    LOG(SOCK, INFO) << "SSPI: Located certificate in trusted application store";
    LOG(SOCK, DBG1) << "SSPI: Application trusts applied";
    return true;
}

// Continues a sentence that begins with "its certificate", as refusalText writes it.
std::string reasonOf(const host::ChainAnswer& answer) {
    switch (answer.code) {
        case host::Error::RootUntrusted:
            return "is from nobody whom this machine or the site trusts";
        // The weekday and the date take the first 16 characters of an HTTP date: 3 + 1 + 1 + 2 + 1
        // + 3 + 1 + 4.
        case host::Error::Expired:
            // Without the time of day, or it would be another reason each second.
            return "isn't valid now, on " + CDateTime().asHTTPDate().substr(0, 16);
        case host::Error::NameMismatch:
            return "is for another name";
        case host::Error::Revoked:
            return "has been revoked";
        case host::Error::RevocationUnknown:
            return "may have been revoked, as there is no list to look it up in";
        default:
            return std::string("can't be used (") + answer.detail + ")";
    }
}

std::string textOf(const X509_NAME* name) {
    constexpr size_t longest = 200;  // a server may write whatever it likes
    // Short names of the fields, separated by commas with spaces. Without ESC_MSB letters beyond
    // ASCII stay as they are instead of turning into escapes.
    constexpr unsigned long form =
        XN_FLAG_SEP_CPLUS_SPC | XN_FLAG_FN_SN | (ASN1_STRFLGS_RFC2253 & ~ASN1_STRFLGS_ESC_MSB);
    const host::openssl::Stream stream(BIO_new(BIO_s_mem()));
    X509_NAME_print_ex(stream.get(), name, 0, form);
    char* text = nullptr;
    // The text belongs to the stream and has no zero at its end, so it goes with its size and is
    // made into a string before the stream is freed.
    const long size = BIO_get_mem_data(stream.get(), &text);
    return removeNonPrintable(firstBytes({text, size_t(size)}, longest));
}

}  // namespace

host::ChainAnswer verifyCertificate(const host::ChainQuestion& question,
                                    const std::vector<std::string>& trusted) {
    TRACE(SOCK, DBG2, "CSSPISSLSocket::verifyCertificate");
    // Stands for input that can't be checked at all: an empty certificate, or one of any list that
    // can't be decoded.
    constexpr host::ChainAnswer refused = {host::Error::RootUntrusted};
    if (question.certificate.empty()) {
        LOG(SOCK, FATAL_ERROR) << "SSPI: Invalid peer certificate to parse";
        return refused;
    }
    if (!areCertificates({question.certificate}, "peer") ||
        !areCertificates(question.intermediates, "intermediate") ||
        !areCertificates(trusted, "trusted"))
        return refused;

    if (question.hostName)
        LOG(SOCK, DBG1) << "SSPI: Verifying peer identity as " << *question.hostName;
    LOG(SOCK, DBG3) << "SSPI: Getting chain";
    LOG(SOCK, DBG3) << "SSPI: Verifying chain policy";
    host::ChainAnswer answer = host::checkChain(question);
    LOG(SOCK, DBG3) << "SSPI: Chain result: " << answer.code;
    // An expired or revoked certificate or one for another name stays refused, whatever the caller
    // trusts. If the second check fails, the first answer is kept, so the caller learns the
    // machine's reason.
    if (answer.code == host::Error::RootUntrusted && !trusted.empty() &&
        isIssuedByTrusted(question, trusted))
        answer = {host::Error::None};
    if (answer.isTrusted()) {
        LOG(SOCK, DBG1) << "SSPI: Successfully validated peer";
        return answer;
    }
    LOG(SOCK, FATAL_ERROR) << "SSPI: Verification failed";
    logPolicyStatus(tavlo::Level::FATAL_ERROR, answer);
    const uint32_t status = chainStatusOf(answer.code);
    LOGF(SOCK, FATAL_ERROR, "SSPI: \tChain Status - E %u (%#X) - I 0 (0)", status, status);
    // The answer is returned as it came from the check, since refusalText needs its code and
    // element.
    return answer;
}

std::string issuerText(const X509& certificate) {
    return " (issuer: " + textOf(X509_get_issuer_name(&certificate)) + ")";
}

// A self-signed certificate has equal names for issuer and subject, for which X509_NAME_cmp gives
// 0, so it gets no hint about a missing issuer.
std::string refusalText(const host::ChainAnswer& answer, const X509& certificate) {
    std::string reason = reasonOf(answer);
    // No issuer was found for the server's own certificate, which somebody else has signed.
    if (answer.code == host::Error::RootUntrusted && answer.element == 0 &&
        X509_NAME_cmp(X509_get_issuer_name(&certificate), X509_get_subject_name(&certificate)) != 0)
        reason +=
            ", and came without its issuer's, which the server should send unless that is a root";
    return "its certificate " + reason + issuerText(certificate);
}

}  // namespace CSSPISSLSocket
