#include "host/socket_error.h"

#include <cerrno>

namespace host {

namespace {

constexpr struct {
    int errnoNumber, code;
} errors[] = {
    {0, SocketError::None},
    {ENOMEM, SocketError::OutOfMemory},
    {EINTR, SocketError::Interrupted},
    {EPERM, SocketError::NotAllowed},
    {EACCES, SocketError::NotAllowed},
    {EFAULT, 10014},
    {EINVAL, 10022},
    {EMFILE, SocketError::TooManySockets},
    {ENFILE, SocketError::TooManySockets},
    {EWOULDBLOCK, SocketError::WouldBlock},
    {EINPROGRESS, SocketError::InProgress},
    {EALREADY, 10037},
    {EBADF, SocketError::NotASocket},
    {ENOTSOCK, SocketError::NotASocket},
    {EDESTADDRREQ, 10039},
    {EMSGSIZE, 10040},
    {EPROTOTYPE, 10041},
    {ENOPROTOOPT, 10042},
    {EPROTONOSUPPORT, 10043},
    {ESOCKTNOSUPPORT, 10044},
    {EOPNOTSUPP, 10045},
    {EPFNOSUPPORT, 10046},
    {EAFNOSUPPORT, 10047},
    {EADDRINUSE, 10048},
    {EADDRNOTAVAIL, 10049},
    {ENETDOWN, SocketError::NetworkDown},
    {ENETUNREACH, SocketError::NetworkUnreachable},
    {ENETRESET, 10052},
    {ECONNABORTED, 10053},
    {EPIPE, SocketError::ConnectionReset},
    {ECONNRESET, SocketError::ConnectionReset},
    {ENOBUFS, 10055},
    {EISCONN, 10056},
    {ENOTCONN, 10057},
    {ESHUTDOWN, 10058},
    {ETOOMANYREFS, 10059},
    {ETIMEDOUT, SocketError::TimedOut},
    {ECONNREFUSED, SocketError::ConnectionRefused},
    {ELOOP, 10062},
    {ENAMETOOLONG, 10063},
    {EHOSTDOWN, SocketError::HostDown},
    {EHOSTUNREACH, SocketError::HostUnreachable},
    {ENOTEMPTY, 10066},
    {EUSERS, 10068},
    {EDQUOT, 10069},
    {ESTALE, 10070},
    {EREMOTE, 10071},
};

thread_local int kept = 0;

}  // namespace

int socketError(int errnoNumber) {
    for (const auto& error : errors) {
        if (error.errnoNumber == errnoNumber)
            return error.code;
    }
    return SocketError::SystemCallFailed;  // one that should never fail
}

int keepSocketError() {
    return kept = socketError(errno);
}

int lastSocketError() {
    return kept;
}

}  // namespace host
