#pragma once

#include <string>
#include <string_view>

#include "socket/tcp_socket.h"

// Reads and writes a connection that somebody else owns and keeps alive. Copies share it.
//
// It never reads ahead: whoever goes on with the socket finds every byte that wasn't asked for.
class CTCPStream {
public:
    // Throws std::runtime_error for none and for one without a connection.
    explicit CTCPStream(CTCPSocket* socket);

    // Waits until all is sent. Less than that when it fails.
    int write(std::string_view bytes);
    // As CTCPSocket::read(), but doesn't say what failed.
    int read(CTCPSocket::WaitTypes wait, void* buffer, int size);
    int read(void* buffer, int size) { return read(CTCPSocket::WaitAll, buffer, size); }

    // Appends a line without its end, or what came of it before the connection ended. Throws
    // std::runtime_error for one of more than 16 MiB.
    void readLine(std::string& line);

    // Negative: waits without limit. It is also true when the connection has ended.
    bool dataAvailable(int timeoutMs);

    CTCPSocket* socket() const { return m_socket; }

private:
    CTCPSocket* m_socket;
};
