#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "host/descriptor.h"
#include "host/wait.h"
#include "log/log.h"
#include "socket/address.h"
#include "socket/socket.h"

// A TCP connection. The TLS sockets derive from it, so that whoever reads and writes needn't know.
//
//     CTCPSocket socket;
//     int error = 0;
//     if (socket.connect("example.com", 80, {std::chrono::seconds(5)}))
//         socket.write(CTCPSocket::WaitAll, text.data(), int(text.size()), error);
//     else
//         LOG(SOCK, ERROR) << ASocket::errorText(socket.connectError());
class CTCPSocket : public ASocket {
public:
    enum WaitTypes {
        NoWait = 0,    // what is possible at once
        WaitSome = 1,  // until something was transferred
        WaitAll = 2,   // until everything was
    };

    CTCPSocket() = default;
    ~CTCPSocket() override;

    // Tries the host's addresses in their order, and while one is slow to answer the next one as
    // well: the first connection counts. The limit holds for all of them together, and for what a
    // derived class does to begin; without one the system gives up in its own time. With 0 it
    // returns false at once and leaves the attempt pending: when the handle has become writable,
    // donate it to this socket. Throws for an unknown host.
    bool connect(const std::string& host, uint16_t port, const host::Wait& wait = {});
    // Why it didn't connect. 0: it wasn't the network.
    int connectError() const { return m_connectError; }

    // Goes on with a handle that is connected already; it is closed when this throws. The target is
    // the far end of a tunnel that begins at host and port.
    virtual void donateConnectedSocketHandle(SOCKET handle, const std::string& host, uint16_t port,
                                             const std::string& targetHost, uint16_t targetPort);

    // The number of bytes. 0: there was nothing to read, or it failed and `error` isn't 0. -1: the
    // peer closed the connection before the first byte.
    virtual int read(WaitTypes wait, void* buffer, int length, int& error);
    // The number of bytes, which is less than `length` when `error` isn't 0. -1: the peer has
    // closed the connection.
    virtual int write(WaitTypes wait, const void* data, int length, int& error);
    int writeString(std::string_view text, int& error);  // waits for all

    // Reads up to a line feed, which it drops with a carriage return before it, and ends the text
    // with a zero. Takes no byte behind the line. -1 when the connection ended; what came until
    // then is in the buffer. `error` is -1 when the line is longer than size - 1: the next call
    // reads on.
    int readLine(char* buffer, int size, int& error);

    // A message with its length in front. The error is -1 when one arrives that isn't shorter than
    // `maxSize`, -2 when it is something else that arrives.
    bool writeMsg(std::string_view message, int& error);
    bool readMsg(std::string& message, int maxSize, int& error);

    enum Option { NoDelay = 1, KeepAlive = 3 };
    void setSocketOption(Option option, bool value);

    void close() override;
    void shutdown(int how) override;

    bool isConnected() const { return m_connected; }
    // Whether this machine has another address by now. Then nothing arrives here any more, and
    // nobody says so.
    bool hasLostItsAddress() const;

    // Empty or 0 while there is no connection. The remote host is what connect() was told, the peer
    // is its address, and the target lies behind them when they are a proxy.
    std::string getRemoteHost() const { return m_ends.remoteHost; }
    uint16_t getRemotePort() const { return m_ends.remotePort; }
    std::string getLocalAddress() const { return m_ends.localAddress; }
    std::string getPeerAddress() const { return m_ends.peerAddress; }
    uint16_t getPeerPort() const { return m_ends.peerPort; }
    std::string getTargetHost() const {
        return m_ends.targetHost.empty() ? m_ends.remoteHost : m_ends.targetHost;
    }
    uint16_t getTargetPort() const {
        return m_ends.targetPort ? m_ends.targetPort : m_ends.peerPort;
    }
    // Only the proxy knows that of a tunnel: empty.
    std::string getTargetAddress() const {
        return m_ends.targetPort ? std::string() : m_ends.peerAddress;
    }

    // What answers there is of no use: the next connect() to this host tries its other addresses
    // first. It isn't the peer's fault when the thread was told to give up.
    void tryPeerLast() const;

    // Call it once a proxy has connected the tunnel. An empty host takes it back.
    void setTargetHost(const std::string& host, uint16_t port);

protected:
    void logSocketEvent(std::string_view event, tavlo::Level level = tavlo::Level::DBG1) const;
    // Throws for a negative length and while there is no connection.
    void checkTransfer(std::string_view method, int length) const;

    // What a transfer that may wait asks before each step, and when it has to. 0, or the error to
    // end with: the thread's SocketWatch is over, and the connection is broken.
    int checkWatch() const;
    enum Event { Readable, Writable };
    int waitFor(Event event) const;

    int m_connectError = 0;

private:
    struct Ends {
        std::string remoteHost;
        uint16_t remotePort = 0;
        std::string localAddress, peerAddress;
        uint16_t peerPort = 0;
        std::string targetHost;
        uint16_t targetPort = 0;
    };

    host::Descriptor startConnecting(const net::SocketAddress& address);
    host::Descriptor takeFirst(std::vector<host::Descriptor>& attempts,
                               const host::Wait& wait) const;
    bool isConnectDone(int handle) const;
    int giveUp(host::ErrorCode over) const;
    template <class Call>
    int transfer(WaitTypes wait, Event event, int length, int& error, Call call);

    Ends m_ends;
    bool m_connected = false;
};
