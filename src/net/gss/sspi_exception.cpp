#include "net/gss/sspi_exception.h"

#include <algorithm>
#include <iterator>

namespace GSS {
namespace {

using namespace host::sspi;

struct Meaning {
    Status status;
    const char* name;  // null: the number
    MajorStatus major;
};

constexpr Meaning meanings[] = {
    {SEC_E_INSUFFICIENT_MEMORY, "SEC_E_INSUFFICIENT_MEMORY", Failure},
    {SEC_E_INVALID_HANDLE, "SEC_E_INVALID_HANDLE", NoContext},
    {SEC_E_UNSUPPORTED_FUNCTION, "SEC_E_UNSUPPORTED_FUNCTION", BadStatus},
    {SEC_E_TARGET_UNKNOWN, "SEC_E_TARGET_UNKNOWN", BadName},
    {SEC_E_INTERNAL_ERROR, "SEC_E_INTERNAL_ERROR", Failure},
    {SEC_E_SECPKG_NOT_FOUND, nullptr, BadMech},
    {SEC_E_NOT_OWNER, nullptr, DefectiveCredential},
    {SEC_E_INVALID_TOKEN, "SEC_E_INVALID_TOKEN", DefectiveToken},
    {SEC_E_LOGON_DENIED, "SEC_E_LOGON_DENIED", Unauthorized},
    {SEC_E_UNKNOWN_CREDENTIALS, nullptr, DefectiveCredential},
    {SEC_E_NO_CREDENTIALS, "SEC_E_NO_CREDENTIALS", DefectiveCredential},
    {SEC_E_MESSAGE_ALTERED, nullptr, BadMic},
    {SEC_E_OUT_OF_SEQUENCE, nullptr, UnseqToken},
    {SEC_E_NO_AUTHENTICATING_AUTHORITY, "SEC_E_NO_AUTHENTICATING_AUTHORITY", Unauthorized},
    {SEC_E_WRONG_PRINCIPAL, "SEC_E_WRONG_PRINCIPAL", BadName},
};

Meaning meaningOf(Status status) {
    const auto found = std::find_if(std::begin(meanings), std::end(meanings),
                                    [&](const Meaning& m) { return m.status == status; });
    return found == std::end(meanings) ? Meaning{status, nullptr, BadStatus} : *found;
}

std::string statusText(Status status) {
    const char* name = status == SEC_E_OK ? "SEC_E_OK" : meaningOf(status).name;
    return (name ? name : std::to_string(status)) + ": " + host::errorText(status);
}

std::string fullText(Status status, const std::string& text, host::ErrorCode minor) {
    return statusText(status) + '\n' + text + host::errorText(minor);
}

}  // namespace

SSPIException::SSPIException(Status status, const std::string& text)
    : runtime_error(fullText(status, text, 0)),
      m_major(meaningOf(status).major),
      m_status(status) {}

SSPIException::SSPIException(MajorStatus major, const std::string& text, host::ErrorCode minor)
    : runtime_error(fullText(SEC_E_OK, text, minor)), m_major(major) {}

void check(Status status, const char* text) {
    constexpr Status failure = 0x80000000;
    if (status & failure)
        throw SSPIException(status, text);
}

}  // namespace GSS
