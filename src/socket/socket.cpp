#include "socket/socket.h"

#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <stdexcept>

#include "host/socket_error.h"

namespace {

constexpr struct {
    int code;
    const char* text;
} texts[] = {
    {0, "No error"},
    {8, "Insufficient memory to perform the operation"},
    {10004, "Interrupted system call"},
    {10009, "Bad file number"},
    {10013, "Permission denied"},
    {10014, "Bad address"},
    {10022, "Invalid argument"},
    {10024, "Too many open sockets"},
    {10035, "Operation would block"},
    {10036, "Operation now in progress"},
    {10037, "Operation already in progress"},
    {10038, "Socket operation on non-socket"},
    {10039, "Destination address required"},
    {10040, "Message too long"},
    {10041, "Protocol wrong type for socket"},
    {10042, "Bad protocol option"},
    {10043, "Protocol not supported"},
    {10044, "Socket type not supported"},
    {10045, "Operation not supported on socket"},
    {10046, "Protocol family not supported"},
    {10047, "Address family not supported"},
    {10048, "Address already in use"},
    {10049, "Can't assign requested address"},
    {10050, "Network is down"},
    {10051, "Network is unreachable"},
    {10052, "Net connection reset"},
    {10053, "Software caused connection abort"},
    {10054, "Connection reset by peer"},
    {10055, "No buffer space available"},
    {10056, "Socket is already connected"},
    {10057, "Socket is not connected"},
    {10058, "Can't send after socket shutdown"},
    {10059, "Too many references, can't splice"},
    {10060, "Connection timed out"},
    {10061, "Connection refused"},
    {10062, "Too many levels of symbolic links"},
    {10063, "File name too long"},
    {10064, "Host is down"},
    {10065, "No route to host"},
    {10066, "Directory not empty"},
    {10067, "Too many processes"},
    {10068, "Too many users"},
    {10069, "Disc quota exceeded"},
    {10070, "Stale NFS file handle"},
    {10071, "Too many levels of remote in path"},
    {10091, "Network system is unavailable"},
    {10092, "Winsock version out of range"},
    {10093, "WSAStartup not yet called"},
    {10101, "Graceful shutdown in progress"},
    {10109, "Class was not found"},
    {11001, "Host not found"},
    {11002, "Try again"},
    {11003, "Nonrecoverable error during a database lookup"},
    {11004, "No host data of that type was found"},
};

}  // namespace

ASocket::~ASocket() {
    ASocket::close();
}

SOCKET ASocket::getHandle(bool throwIfInvalid) const {
    if (throwIfInvalid && m_handle == invalidSocket)
        fail("ASocket::getHandle", "socket handle is not valid");
    return m_handle;
}

void ASocket::close() {
    if (m_handle != invalidSocket)
        ::close(int(m_handle));
    m_handle = invalidSocket;
}

void ASocket::shutdown(int how) {
    if (m_handle == invalidSocket || ::shutdown(int(m_handle), how) != 0 || how == SHUT_RD)
        return;
    // A peer that never stops sending must not keep us here.
    constexpr int mostPieces = 1024;
    char piece[4096];
    for (int i = 0; i < mostPieces; ++i) {
        if (recv(int(m_handle), piece, sizeof piece, MSG_DONTWAIT) <= 0)
            break;
    }
}

std::string ASocket::errorText(int code) {
    const std::string number = std::to_string(code);
    for (const auto& entry : texts) {
        if (entry.code == code)
            return std::string(entry.text) + " (" + number + ")";
    }
    return "Unknown Error: " + number + " (" + number + ")";
}

void ASocket::adoptHandle(SOCKET handle) {
    if (handle != m_handle)
        ASocket::close();
    m_handle = handle;
    int nonBlocking = 1;
    ioctl(int(handle), FIONBIO, &nonBlocking);
}

void ASocket::fail(std::string_view method, std::string_view detail) const {
    throw std::runtime_error(std::string(method) + m_label + " -- " + std::string(detail));
}
