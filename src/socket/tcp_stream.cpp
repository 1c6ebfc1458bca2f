/*
 * Gives a connected socket the calls of a byte stream: blocks in and out, single lines, and a
 * check for waiting input. Each call goes straight to the socket and nothing is kept in between,
 * so reads of lines and of blocks can be mixed. A failure shows only in the count, as the socket's
 * error code stays local.
 */
#include "socket/tcp_stream.h"

#include <stdexcept>

#include "log/log.h"
#include "socket/socket_waiter.h"

CTCPStream::CTCPStream(CTCPSocket* socket) : m_socket(socket) {
    if (!socket)
        throw std::runtime_error("CTCPStream::CTCPStream -- socket is null");
    if (!socket->isConnected())
        throw std::runtime_error("CTCPStream::CTCPStream -- socket is not connected");
}

int CTCPStream::write(std::string_view bytes) {
    TRACE(SOCK_STRM, DBG3, "CTCPStream::write");
    LOG(SOCK_STRM, DBG3) << "writing up to " << bytes.size() << " bytes";
    int error;
    const int count = m_socket->writeString(bytes, error);
    LOG(SOCK_STRM, DBG3) << count << " bytes written";
    return count;
}

int CTCPStream::read(CTCPSocket::WaitTypes wait, void* buffer, int size) {
    TRACE(SOCK_STRM, DBG3, "CTCPStream::read");
    LOG(SOCK_STRM, DBG3) << "reading up to " << size << " bytes";
    int error;
    const int count = m_socket->read(wait, buffer, size, error);
    LOG(SOCK_STRM, DBG3) << "read " << count << " bytes";
    return count;
}

void CTCPStream::readLine(std::string& line) {
    constexpr size_t longestLine = 16 << 20;
    TRACE(SOCK_STRM, DBG2, "CTCPStream::readLine");
    const size_t start = line.size();
    char c;
    int error;
    while (m_socket->read(CTCPSocket::WaitAll, &c, 1, error) > 0 && c != '\n') {
        if (line.size() - start == longestLine)
            throw std::runtime_error("CTCPStream::readLine -- line too long");
        line += c;
    }
    // Only what this call has appended counts: a "\r" that the caller already had at the end stays
    // when the line read is empty.
    if (line.size() > start && line.back() == '\r')
        line.pop_back();
    LOG(SOCK_STRM, DBG3) << "read " << line.size() - start << " bytes";
}

bool CTCPStream::dataAvailable(int timeoutMs) {
    TRACE(SOCK_STRM, DBG2, "CTCPStream::dataAvailable");
    // Bytes that a TLS socket has already decrypted no longer show on the handle, so a wait alone
    // could miss them.
    if (m_socket->hasPendingData())
        return true;
    CSocketWaiter waiter;
    waiter.addRead(*m_socket);
    return waiter.wait(timeoutMs);
}
