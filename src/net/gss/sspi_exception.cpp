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

std::string textOf(Status status) {
    const char* name = status == SEC_E_OK ? "SEC_E_OK" : meaningOf(status).name;
    return (name ? name : std::to_string(status)) + ": " + host::errorText(status);
}

std::string fullText(Status status, const std::string& text, host::ErrorCode minor) {
    return textOf(status) + '\n' + text + host::errorText(minor);
}

}  // namespace

std::string nameOf(MajorStatus major) {
    constexpr const char* names[] = {"BAD_BINDINGS",
                                     "BAD_MECH",
                                     "BAD_NAME",
                                     "BAD_NAMETYPE",
                                     "BAD_STATUS",
                                     "BAD_MIC",
                                     "CONTEXT_EXPIRED",
                                     "CREDENTIALS_EXPIRED",
                                     "DEFECTIVE_CREDENTIAL",
                                     "DEFECTIVE_TOKEN",
                                     "FAILURE",
                                     "NO_CONTEXT",
                                     "NO_CRED",
                                     "BAD_QOP",
                                     "UNAUTHORIZED",
                                     "UNAVAILABLE",
                                     "DUPLICATE_ELEMENT",
                                     "NAME_NOT_MN",
                                     "DUPLICATE_TOKEN",
                                     "OLD_TOKEN",
                                     "UNSEQ_TOKEN",
                                     "GAP_TOKEN"};
    const size_t index = size_t(major) - 1;
    return index < std::size(names) ? names[index] : std::to_string(major);
}

SSPIException::SSPIException(Status status, const std::string& text)
    : runtime_error(fullText(status, text, 0)),
      m_major(meaningOf(status).major),
      m_status(status),
      m_text(text) {}

SSPIException::SSPIException(MajorStatus major, const std::string& text, host::ErrorCode minor)
    : runtime_error(fullText(SEC_E_OK, text, minor)),
      m_major(major),
      m_minor(minor),
      m_text(text) {}

std::string SSPIException::statusText() const {
    return textOf(m_status);
}

std::string SSPIException::message() const {
    return m_text + host::errorText(m_minor);
}

void check(Status status, const char* text) {
    constexpr Status failure = 0x80000000;
    if (status & failure)
        throw SSPIException(status, text);
}

}  // namespace GSS
