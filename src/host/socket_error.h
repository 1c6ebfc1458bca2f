#pragma once

// Sockets report Winsock numbers. A raw errno must not get out: 101 is an unreachable network there
// and "cancelled" among the results of a connection attempt.
namespace host {

struct SocketError {
    enum : int {
        None = 0,
        OutOfMemory = 8,
        TlsFailed = 22,
        TooLarge = 132,

        Interrupted = 10004,
        NotAllowed = 10013,
        BadAddress = 10014,
        BadParameter = 10022,
        TooManySockets = 10024,
        WouldBlock = 10035,
        InProgress = 10036,
        AlreadyInProgress = 10037,
        NotASocket = 10038,
        DestinationMissing = 10039,
        DatagramTooLong = 10040,
        WrongProtocolType = 10041,
        OptionUnknown = 10042,
        ProtocolUnsupported = 10043,
        SocketTypeUnsupported = 10044,
        OperationUnsupported = 10045,
        ProtocolFamilyUnsupported = 10046,
        AddressFamilyUnsupported = 10047,
        AddressInUse = 10048,
        AddressNotAvailable = 10049,
        NetworkDown = 10050,
        NetworkUnreachable = 10051,
        NetworkReset = 10052,
        ConnectionAborted = 10053,
        ConnectionReset = 10054,
        NoBufferSpace = 10055,
        AlreadyConnected = 10056,
        NotConnected = 10057,
        ShutDown = 10058,
        TooManyReferences = 10059,
        TimedOut = 10060,
        ConnectionRefused = 10061,
        TooManyLinks = 10062,
        NameTooLong = 10063,
        HostDown = 10064,
        HostUnreachable = 10065,
        NotEmpty = 10066,
        TooManyUsers = 10068,
        QuotaExceeded = 10069,
        StaleFile = 10070,
        RemoteFile = 10071,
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
