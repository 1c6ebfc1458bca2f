#pragma once

// Sockets report Winsock numbers. A raw errno must not get out: 101 is an unreachable network there
// and "cancelled" among the results of a connection attempt. Only those that somebody asks for have
// names.
namespace host {

struct SocketError {
    enum : int {
        None = 0,
        OutOfMemory = 8,
        TlsFailed = 22,
        TooLarge = 132,

        Interrupted = 10004,
        NotAllowed = 10013,
        TooManySockets = 10024,
        WouldBlock = 10035,
        InProgress = 10036,
        NotASocket = 10038,
        NetworkDown = 10050,
        NetworkUnreachable = 10051,
        ConnectionReset = 10054,
        TimedOut = 10060,
        ConnectionRefused = 10061,
        HostDown = 10064,
        HostUnreachable = 10065,
        SystemCallFailed = 10107,

        HostUnknown = 11001,
        LookupUnavailable = 11002,
        LookupFailed = 11003,
        NoAddress = 11004,  // of the requested kind
    };
};

int socketError(int errnoNumber);

// Call the first one right after a failed call. It keeps the error for the calling thread, so that
// closing the socket doesn't disturb it.
int keepSocketError();
int lastSocketError();

}  // namespace host
