#include "laspio/stream.h"

#include <sys/socket.h>

#include <exception>

#include "log/log.h"
#include "runtime/clocks.h"

namespace laspio {

Stream::Stream(std::unique_ptr<CTCPSocket> socket)
    : m_socket(std::move(socket)), m_lastActivityMs(clocks::monotonicMilliseconds()) {}

Stream::~Stream() {
    if (m_socket)
        m_socket->shutdown(SHUT_RDWR);
}

void Stream::close() {
    if (m_socket)
        m_socket->shutdown(SHUT_RDWR);
    m_isReadClosed = m_isWriteClosed = true;
}

void Stream::writeLine(SharedString line) {
    writeShared(std::move(line));
    writeString("\n");
}

void Stream::writeHexChunk(SharedString chunk) {
    char length[24];
    snprintf(length, sizeof length, "%zx:", chunk->size());
    writeString(length);
    writeShared(std::move(chunk));
}

int Stream::fillReadBuffer() {
    if (!m_socket || m_isReadClosed)
        return 0;
    const int count = m_readBuffer.fillFrom(*this);
    if (count < 0) {
        m_isReadClosed = true;
        m_socket->shutdown(SHUT_RD);
        return 0;
    }
    if (count > 0)
        m_lastActivityMs = clocks::monotonicMilliseconds();
    return count;
}

int64_t Stream::flushWriteBuffer(uint64_t quota) {
    if (!m_socket || m_isWriteClosed)
        return 0;
    const int64_t count = m_writeBuffer.writeTo(*this, quota);
    if (count < 0) {
        m_isWriteClosed = true;
        m_socket->shutdown(SHUT_WR);
        return 0;
    }
    return count;
}

int TCPStream::read(void* buffer, int size) {
    return transfer("read", "Read", size, [&](int& error) {
        return socket()->read(CTCPSocket::NoWait, buffer, size, error);
    });
}

int TCPStream::write(const void* data, int size) {
    return transfer("write", "Write", size, [&](int& error) {
        return socket()->write(CTCPSocket::NoWait, data, size, error);
    });
}

template <class Call>
int TCPStream::transfer(const char* name, const char* resultName, int size, Call call) {
    try {
        int error = 0;
        const int count = call(error);
        if (count >= 0 && error == 0)
            return count;
        LOGF(LASPIO, INFO,
             "Stream [%p] %s failed when [%d] bytes requested.  %s = [%d], Error = [%d]",
             static_cast<void*>(this), name, size, resultName, count, error);
    } catch (const std::exception& error) {
        LOGF(LASPIO, INFO, "Stream [%p] %s failed with exception -- %s", static_cast<void*>(this),
             name, error.what());
        close();
    }
    return -1;
}

}  // namespace laspio
