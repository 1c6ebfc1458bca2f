#pragma once

#include <stdexcept>
#include <string>

#include "host/logon/security_packages.h"

namespace GSS {

// What went wrong, in the words of RFC 2743; numbered as in RFC 5653.
enum MajorStatus {
    BadMech = 2,
    BadName = 3,
    BadNameType = 4,
    BadStatus = 5,
    BadMic = 6,
    DefectiveCredential = 9,
    DefectiveToken = 10,
    Failure = 11,
    NoContext = 12,
    BadQop = 14,
    Unauthorized = 15,
    Unavailable = 16,
    UnseqToken = 21,
};

// Every failure of this layer. what() is a line about the status and one about the operation.
class SSPIException : public std::runtime_error {
public:
    // A call to a security package that failed.
    SSPIException(host::sspi::Status status, const std::string& text);
    // What this layer found itself, with the number of a system error if there is one.
    SSPIException(MajorStatus major, const std::string& text, host::ErrorCode minor = 0);

    MajorStatus major() const { return m_major; }
    host::sspi::Status status() const { return m_status; }  // 0: it wasn't a call

private:
    MajorStatus m_major;
    host::sspi::Status m_status = host::sspi::SEC_E_OK;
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
