#include "host/error.h"

#include <cerrno>
#include <cstdio>
#include <map>
#include <mutex>

#include "host/root.h"

namespace host {

namespace {

struct Text {
    ErrorCode code;
    const char* text;
};

constexpr Text texts[] = {
    {0, "The operation succeeded."},
    {2, "The file or entry was not found."},
    {5, "Access was denied."},
    {6, "The handle is not valid."},
    {8, "There is not enough memory."},
    {13, "The data is not valid."},
    {31, "The operation failed in the system."},
    {32, "Another process is using the file."},
    {53, "The network path was not found."},
    {87, "A parameter is not valid."},
    {109, "The other end of the pipe was closed."},
    {112, "The disk is full."},
    {123, "The name is not valid."},
    {183, "It exists already."},
    {193, "The file is not a program that runs here."},
    {206, "The file name is too long."},
    {231, "The pipe is busy."},
    {234, "There is more data."},
    {1008, "Nobody is logged on."},
    {1009, "The settings database is damaged."},
    {1053, "The service did not answer in time."},
    {1056, "The service is running already."},
    {1060, "The service is not installed."},
    {1062, "The service has not been started."},
    {1063, "The process was not started as a service."},
    {1072, "The service is marked for deletion."},
    {1073, "The service exists already."},
    {1155, "No program is associated with this kind of file."},
    {1223, "The operation was cancelled."},
    {1260, "A policy forbids this program."},
    {1314, "The process lacks a privilege for this."},
    {1332, "There is no account for this name or id."},
    {1336, "The access rule is not valid."},
    {1460, "The time allowed for the operation is over."},
    {1603, "The installation failed."},
    {1605, "The product is not installed."},
    {1618, "Another installation is running."},
    {1619, "The installation package could not be opened."},
    {1622, "The installation log could not be opened."},
    {1641, "The installation succeeded and has begun to restart the machine."},
    {1722, "The remote service is not available."},
    {2221, "The user name was not found."},
    {3010, "The change takes effect after a restart."},
    {8250, "The directory server is not operational."},
    {8470, "The name was not found in the directory."},
    {9003, "The DNS name does not exist."},
    {9501, "There are no DNS records of this type."},
    {10004, "The call was interrupted."},
    {10013, "The socket may not be used in this way."},
    {10024, "Too many sockets are open."},
    {10035, "The socket is not ready yet."},
    {10036, "A socket operation is in progress."},
    {10038, "This is not a socket."},
    {10054, "The peer reset the connection."},
    {10107, "A network call failed in the system."},
    {11001, "The host was not found."},
    {11002, "The host name could not be looked up at the moment."},
    {11003, "The lookup of the host name failed."},
    {11004, "The host has no address of the requested type."},
    {12002, "The request took too long."},
    {12015, "The server requires a logon."},
    {12178, "The automatic proxy service failed."},
    {12180, "No proxy script was discovered."},
    {0x00090312, "The negotiation needs another message."},
    {0x00090320, "The peer asks for credentials that were not given."},
    {0x80090020, "An internal cryptographic error occurred."},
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
    {0x80092002, "An error occurred while decoding."},
    {0x80092003, "The file could not be read."},
    {0x80092004, "The object was not found."},
    {0x80096010, "The signature does not match the content."},
    {0x800B0100, "There is no signature."},
    {0x800B0101, "A certificate is not valid at this time."},
    {0x800B0109, "The certificate chain ends in a root that is not trusted."},
    {0x800B010A, "No chain to a trusted root could be built."},
    {0x800B010C, "A certificate was revoked."},
    {0x800B010E, "It could not be checked whether a certificate was revoked."},
    {0x800B010F, "The certificate is for another name."},
    {0x800B0110, "The certificate is not valid for this use."},
};

const char* findText(ErrorCode code) {
    for (const Text& entry : texts) {
        if (entry.code == code)
            return entry.text;
    }
    return nullptr;
}

}  // namespace

ErrorCode fromErrno(int number) {
    switch (number) {
        case ENOENT:
            return 2;
        case ENOTDIR:
            return 3;
        case EACCES:
        case EPERM:
        case EROFS:
            return 5;
        case EBADF:
            return 6;
        case ENOMEM:
            return 8;
        case EBUSY:
        case ETXTBSY:
            return 32;
        case EINVAL:
            return 87;
        case EPIPE:
        case ECONNRESET:
            return 109;
        case ENOSPC:
            return 112;
        case EEXIST:
            return 183;
        case ENOEXEC:
            return 193;
        case ENAMETOOLONG:
            return 206;
        case ETIMEDOUT:
            return 1460;
        default:
            return 31;
    }
}

std::string errorText(ErrorCode code) {
    constexpr ErrorCode wrapped = 0x80070000;  // holds a plain code in its low half
    const char* text = findText(code);
    if (!text && (code & 0xFFFF0000) == wrapped)
        text = findText(code & 0xFFFF);
    if (text)
        return text;

    char number[16];
    snprintf(number, sizeof number, code & 0x80000000 ? "0x%x" : "%u", code);
    return "OSError(" + std::string(number) + ")";
}

std::optional<ErrorCode> forcedFailure(std::string_view step) {
    static std::mutex mutex;
    static std::shared_ptr<const nlohmann::json> counted;
    static std::map<std::string, size_t, std::less<>> calls;

    const auto facts = machineFacts();
    const auto fail = facts->find("fail");
    if (fail == facts->end())
        return std::nullopt;
    const auto entry = fail->find(step);
    if (entry == fail->end())
        return std::nullopt;

    ErrorCode code = 0;
    if (entry->is_array()) {
        std::lock_guard lock(mutex);
        if (counted != facts) {
            counted = facts;
            calls.clear();
        }
        const size_t call = calls[std::string(step)]++;
        if (call < entry->size())
            code = numberOf((*entry)[call]);
    } else {
        code = numberOf(*entry);
    }
    return code ? std::optional(code) : std::nullopt;
}

}  // namespace host
