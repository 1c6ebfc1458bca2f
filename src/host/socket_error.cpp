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
    {EFAULT, SocketError::BadAddress},
    {EINVAL, SocketError::BadParameter},
    {EMFILE, SocketError::TooManySockets},
    {ENFILE, SocketError::TooManySockets},
    {EWOULDBLOCK, SocketError::WouldBlock},
    {EINPROGRESS, SocketError::InProgress},
    {EALREADY, SocketError::AlreadyInProgress},
    {EBADF, SocketError::NotASocket},
    {ENOTSOCK, SocketError::NotASocket},
    {EDESTADDRREQ, SocketError::DestinationMissing},
    {EMSGSIZE, SocketError::DatagramTooLong},
    {EPROTOTYPE, SocketError::WrongProtocolType},
    {ENOPROTOOPT, SocketError::OptionUnknown},
    {EPROTONOSUPPORT, SocketError::ProtocolUnsupported},
    {ESOCKTNOSUPPORT, SocketError::SocketTypeUnsupported},
    {EOPNOTSUPP, SocketError::OperationUnsupported},
    {EPFNOSUPPORT, SocketError::ProtocolFamilyUnsupported},
    {EAFNOSUPPORT, SocketError::AddressFamilyUnsupported},
    {EADDRINUSE, SocketError::AddressInUse},
    {EADDRNOTAVAIL, SocketError::AddressNotAvailable},
    {ENETDOWN, SocketError::NetworkDown},
    {ENETUNREACH, SocketError::NetworkUnreachable},
    {ENETRESET, SocketError::NetworkReset},
    {ECONNABORTED, SocketError::ConnectionAborted},
    {EPIPE, SocketError::ConnectionReset},
    {ECONNRESET, SocketError::ConnectionReset},
    {ENOBUFS, SocketError::NoBufferSpace},
    {EISCONN, SocketError::AlreadyConnected},
    {ENOTCONN, SocketError::NotConnected},
    {ESHUTDOWN, SocketError::ShutDown},
    {ETOOMANYREFS, SocketError::TooManyReferences},
    {ETIMEDOUT, SocketError::TimedOut},
    {ECONNREFUSED, SocketError::ConnectionRefused},
    {ELOOP, SocketError::TooManyLinks},
    {ENAMETOOLONG, SocketError::NameTooLong},
    {EHOSTDOWN, SocketError::HostDown},
    {EHOSTUNREACH, SocketError::HostUnreachable},
    {ENOTEMPTY, SocketError::NotEmpty},
    {EUSERS, SocketError::TooManyUsers},
    {EDQUOT, SocketError::QuotaExceeded},
    {ESTALE, SocketError::StaleFile},
    {EREMOTE, SocketError::RemoteFile},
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
