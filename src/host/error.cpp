/*
 * Translates between the ways a failure is expressed: errno to ErrorCode, ErrorCode to an English
 * sentence, and a test's facts to the failure that a step should pretend to have. The first two
 * are searches in constant tables, with a general answer for what is not listed, so they give a
 * result for any number. The forced failures depend on the machine's facts and, if these list
 * several codes for a step, on a count of calls that all threads share.
 */
#include "host/error.h"

#include <cerrno>
#include <cstdio>
#include <map>
#include <mutex>

#include "host/root.h"
#include "host/socket_error.h"

namespace host {

using nlohmann::json;

namespace {

// Searched from the top, so the first entry of a code wins. Plain codes, socket errors and those
// with the high bit set share this one table, so a number can have only one meaning here. A plain
// code needs no second entry for its asResult form, as errorText derives that.
constexpr struct {
    ErrorCode code;
    const char* text;
} texts[] = {
    {Error::None, "The operation succeeded."},
    {Error::NotFound, "The file or entry was not found."},
    {Error::PathNotFound, "A folder of the path was not found."},
    {Error::NotAllowed, "Access was denied."},
    {Error::BadHandle, "The handle is not valid."},
    {Error::OutOfMemory, "There is not enough memory."},
    {Error::BadData, "The data is not valid."},
    {Error::Failed, "The operation failed in the system."},
    {Error::InUse, "Another process is using the file."},
    {Error::OtherComputer, "The network path was not found."},
    {Error::BadParameter, "A parameter is not valid."},
    {Error::Disconnected, "The other end of the pipe was closed."},
    {Error::DiskFull, "The disk is full."},
    {Error::BadName, "The name is not valid."},
    {Error::Exists, "It exists already."},
    {Error::NotAProgram, "The file is not a program that runs here."},
    {Error::NameTooLong, "The file name is too long."},
    {Error::TooLarge, "The file is too large."},
    {Error::Busy, "The pipe is busy."},
    {Error::MoreData, "There is more data."},
    {Error::NobodyLoggedOn, "Nobody is logged on."},
    {Error::DamagedStore, "The settings database is damaged."},
    {Error::ServiceSilent, "The service did not answer in time."},
    {Error::ServiceRunning, "The service is running already."},
    {Error::ServiceUnknown, "The service is not installed."},
    {Error::ServiceNotRunning, "The service has not been started."},
    {Error::NotAService, "The process was not started as a service."},
    {Error::ServiceMarkedForDeletion, "The service is marked for deletion."},
    {Error::ServiceExists, "The service exists already."},
    {Error::NoProgramForTarget, "No program is associated with this kind of file."},
    {Error::Cancelled, "The operation was cancelled."},
    {Error::ForbiddenByPolicy, "A policy forbids this program."},
    {Error::PrivilegeMissing, "The process lacks a privilege for this."},
    {1325, "The new password doesn't meet the rules of the domain."},
    {Error::AccountUnknown, "There is no account for this name or id."},
    {Error::BadAccessRule, "The access rule is not valid."},
    {Error::TimedOut, "The time allowed for the operation is over."},
    {Error::InstallationFailed, "The installation failed."},
    {Error::ProductUnknown, "The product is not installed."},
    {Error::InstallerBusy, "Another installation is running."},
    {Error::PackageUnreadable, "The installation package could not be opened."},
    {Error::InstallationLogFailed, "The installation log could not be opened."},
    {Error::RestartBegun, "The installation succeeded and has begun to restart the machine."},
    {Error::NoSupervisor, "The remote service is not available."},
    {Error::UserUnknown, "The user name was not found."},
    {Error::RestartNeeded, "The change takes effect after a restart."},
    {Error::DirectoryUnreachable, "The directory server is not operational."},
    {Error::NotInDirectory, "The name was not found in the directory."},
    {Error::DnsNameUnknown, "The DNS name does not exist."},
    {Error::DnsRecordsMissing, "There are no DNS records of this type."},
    {SocketError::Interrupted, "The call was interrupted."},
    {SocketError::NotAllowed, "The socket may not be used in this way."},
    {SocketError::TooManySockets, "Too many sockets are open."},
    {SocketError::WouldBlock, "The socket is not ready yet."},
    {SocketError::InProgress, "A socket operation is in progress."},
    {SocketError::NotASocket, "This is not a socket."},
    {SocketError::ConnectionReset, "The peer reset the connection."},
    {SocketError::SystemCallFailed, "A network call failed in the system."},
    {SocketError::HostUnknown, "The host was not found."},
    {SocketError::LookupUnavailable, "The host name could not be looked up at the moment."},
    {SocketError::LookupFailed, "The lookup of the host name failed."},
    {SocketError::NoAddress, "The host has no address of the requested type."},
    {Error::RequestTimedOut, "The request took too long."},
    {Error::LogonRequired, "The server requires a logon."},
    {Error::ProxyScriptFailed, "The automatic proxy service failed."},
    {Error::ProxyScriptNotFound, "No proxy script was discovered."},
    // Of the security packages.
    {0x00090312, "The negotiation needs another message."},
    {0x00090320, "The peer asks for credentials that were not given."},
    {Error::KeyUnusable, "An internal cryptographic error occurred."},
    {0x80090300, "There is not enough memory for the security package."},
    {0x80090301, "The security handle is not valid."},
    {0x80090302, "The security package does not support this function."},
    {0x80090303, "The target is unknown or cannot be reached."},
    {0x80090304, "The security package failed."},
    {0x80090305, "The security package does not exist."},
    {0x80090306, "The caller does not own the credentials."},
    {0x80090308, "The token is not valid."},
    {0x8009030C, "The logon was denied."},
    {0x8009030D, "The credentials were not recognised."},
    {0x8009030E, "There are no credentials in the security package."},
    {0x8009030F, "The message was altered."},
    {0x80090310, "The message is out of sequence."},
    {0x80090311, "No authority could be reached for the authentication."},
    {0x80090322, "The target is not the expected one."},
    {Error::Undecodable, "An error occurred while decoding."},
    {Error::Unreadable, "The file could not be read."},
    {Error::ObjectNotFound, "The object was not found."},
    {Error::ContentChanged, "The signature does not match the content."},
    {Error::NotSigned, "There is no signature."},
    {Error::Expired, "A certificate is not valid at this time."},
    {Error::RootUntrusted, "The certificate chain ends in a root that is not trusted."},
    {Error::ChainIncomplete, "No chain to a trusted root could be built."},
    {Error::Revoked, "A certificate was revoked."},
    {Error::RevocationUnknown, "It could not be checked whether a certificate was revoked."},
    {Error::NameMismatch, "The certificate is for another name."},
    {Error::UseMismatch, "The certificate is not valid for this use."},
};

// Several errno values may share a code, as EACCES, EPERM and EROFS do, so the way back to errno
// is not unique.
constexpr struct {
    int number;
    ErrorCode code;
} errnoCodes[] = {
    {ENOENT, Error::NotFound},     {ENOTDIR, Error::PathNotFound},
    {EACCES, Error::NotAllowed},   {EPERM, Error::NotAllowed},
    {EROFS, Error::NotAllowed},    {EBADF, Error::BadHandle},
    {ENOMEM, Error::OutOfMemory},  {EBUSY, Error::InUse},
    {ETXTBSY, Error::InUse},       {EINVAL, Error::BadParameter},
    {EPIPE, Error::Disconnected},  {ECONNRESET, Error::Disconnected},
    {ENOSPC, Error::DiskFull},     {EEXIST, Error::Exists},
    {ENOEXEC, Error::NotAProgram}, {ENAMETOOLONG, Error::NameTooLong},
    {ETIMEDOUT, Error::TimedOut},
};

// Gives null for an unlisted code, which lets errorText try another form of it before it falls
// back to the number.
const char* findText(ErrorCode code) {
    for (const auto& entry : texts) {
        if (entry.code == code)
            return entry.text;
    }
    return nullptr;
}

}  // namespace

// Call it only after a failure: 0 is not in the table, so it gives Error::Failed and not
// Error::None. The same goes for an errno that isn't listed, such as EIO.
ErrorCode fromErrno(int number) {
    for (const auto& entry : errnoCodes) {
        if (entry.number == number)
            return entry.code;
    }
    return Error::Failed;
}

std::string errorText(ErrorCode code) {
    const char* text = findText(code);
    // The whole code goes first, as entries such as 0x80090308 have a text of their own. Only then
    // is a wrapped plain code tried: 0x80070005 gives plain 5, asResult(5) is the same number
    // again, and the text is that of NotAllowed. The comparison keeps other families out:
    // 0x80090005 also ends in 5, but asResult(5) differs from it, so it isn't mistaken for denied
    // access.
    if (const ErrorCode plain = code & 0xFFFF; !text && code == asResult(plain))
        text = findText(plain);
    if (text)
        return text;

    // Enough for either form: "0xffffffff" and "2147483647", the largest number printed as
    // decimal, have ten characters each, plus the final zero.
    char number[16];
    // The high bit decides the notation: an unlisted 9999 becomes "OSError(9999)", and 0x80090005
    // becomes "OSError(0x80090005)".
    snprintf(number, sizeof number, code & 0x80000000 ? "0x%x" : "%u", code);
    return "OSError(" + std::string(number) + ")";
}

// A step's entry under "fail" is either one code, which holds for each call, or an array of codes
// that are used up in turn. Nothing is returned where the step should go on as usual. Asking is
// not free of effects: with an array, each call moves on to the next code, so a step should ask
// once per attempt.
std::optional<ErrorCode> forcedFailure(std::string_view step) {
    const json facts = machineFacts();
    // The step is appended as a single key, so a slash in its name doesn't lead to a deeper level.
    // A missing "fail" or step gives 0, which means no failure.
    json code = facts.value(json::json_pointer("/fail") / std::string(step), json(0));
    if (code.is_array()) {  // one for each call while these facts hold
        // Never destroyed, so threads that still run while the process exits can go on using the
        // mutex and the map.
        static std::mutex& mutex = *new std::mutex;
        static auto& calls = *new std::map<std::string, size_t>;
        const std::lock_guard lock(mutex);
        // The key holds the root and the whole text of the facts, so a test with other facts
        // starts at the first code again, and steps don't disturb each other's count. A new key
        // starts at 0, and the old value is the index for this call.
        const size_t call = calls[machineRoot() + facts.dump() + std::string(step)]++;
        // With [0, 5] the first call succeeds, the second fails with 5, and later ones succeed, as
        // the index is then past the end.
        code = call < code.size() ? json(code[call]) : json(0);
    }
    // Turns 0 into an empty optional, so callers can treat any value they get as a failure.
    const ErrorCode number = numberOf(code);
    return number ? std::optional(number) : std::nullopt;
}

}  // namespace host
