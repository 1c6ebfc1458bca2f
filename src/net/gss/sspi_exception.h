#pragma once

#include <stdexcept>
#include <string>

#include "host/logon/security_packages.h"

namespace GSS {

// What went wrong, in the words of RFC 2743; numbered as in RFC 5653.
enum MajorStatus {
    BadBindings = 1,
    BadMech,
    BadName,
    BadNameType,
    BadStatus,
    BadMic,
    ContextExpired,
    CredentialsExpired,
    DefectiveCredential,
    DefectiveToken,
    Failure,
    NoContext,
    NoCred,
    BadQop,
    Unauthorized,
    Unavailable,
    DuplicateElement,
    NameNotMn,
    DuplicateToken,
    OldToken,
    UnseqToken,
    GapToken,
};
std::string nameOf(MajorStatus major);  // "BAD_MECH"; the number of one that isn't listed

// Every failure of this layer. what() is statusText() on a line and message() on the next.
class SSPIException : public std::runtime_error {
public:
    // A call to a security package that failed.
    SSPIException(host::sspi::Status status, const std::string& text);
    // What this layer found itself, with the number of a system error if there is one.
    SSPIException(MajorStatus major, const std::string& text, host::ErrorCode minor = 0);

    MajorStatus major() const { return m_major; }
    host::sspi::Status status() const { return m_status; }  // 0: it wasn't a call
    host::ErrorCode minor() const { return m_minor; }

    std::string statusText() const;  // "SEC_E_LOGON_DENIED: ..."
    std::string message() const;     // the operation, and what the system says of the minor code

private:
    MajorStatus m_major;
    host::sspi::Status m_status = host::sspi::SEC_E_OK;
    host::ErrorCode m_minor = 0;
    std::string m_text;
};

// Throws when a call has failed; steps that only want more are no failures.
void check(host::sspi::Status status, const char* text);

// A value that a call gave.
template <class T>
T check(host::Result<T> result, const char* text) {
    if (!result)
        throw SSPIException(result.code(), text);
    return *std::move(result);
}

// The function, unless the machine lacks it.
template <class Function>
const Function& required(const Function& function, const char* text,
                         MajorStatus major = Unavailable) {
    if (!function)
        throw SSPIException(major, text);
    return function;
}

}  // namespace GSS
