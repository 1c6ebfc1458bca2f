#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "laspio/read_buffer.h"
#include "laspio/write_buffer.h"
#include "socket/tcp_socket.h"

namespace laspio {

// A connected socket that never blocks, with what has come in and what shall go out.
//
// Protocol handlers take their input from readData() and consume() it, and queue their output.
// The event loop does the rest. A side that fails is closed for good; errors go to the log.
class Stream {
public:
    explicit Stream(std::unique_ptr<CTCPSocket> socket);
    virtual ~Stream();
    Stream(const Stream&) = delete;
    Stream& operator=(const Stream&) = delete;

    CTCPSocket* socket() const { return m_socket.get(); }
    void close();  // both sides
    bool isReadClosed() const { return m_isReadClosed; }
    bool isWriteClosed() const { return m_isWriteClosed; }

    std::string_view readData() const { return m_readBuffer.data(); }
    bool isReadBufferEmpty() const { return m_readBuffer.isEmpty(); }
    void consume(size_t count) { m_readBuffer.consume(count); }

    void writeShared(SharedString string) { m_writeBuffer.append(std::move(string)); }
    void writeString(std::string_view text) { m_writeBuffer.append(text); }
    void writeLine(SharedString line);
    // The length in hexadecimal and ":" in front.
    void writeHexChunk(SharedString chunk);
    size_t writeBufferSize() const { return m_writeBuffer.size(); }
    bool isWriteBufferEmpty() const { return m_writeBuffer.isEmpty(); }

    // For the event loop, when the socket is ready. The number of bytes; 0 also when it failed.
    int fillReadBuffer();
    int64_t flushWriteBuffer(uint64_t quota);

    // When the last byte came, on the monotonic clock.
    int64_t lastActivityMs() const { return m_lastActivityMs; }

    // At once. The number of bytes, which may be 0, or -1 when the connection failed or ended.
    virtual int read(void* buffer, int size) = 0;
    virtual int write(const void* data, int size) = 0;

private:
    std::unique_ptr<CTCPSocket> m_socket;
    ReadBuffer m_readBuffer;
    WriteBuffer m_writeBuffer;
    int64_t m_lastActivityMs;
    bool m_isReadClosed = false;
    bool m_isWriteClosed = false;
};

// The stream of a TCP or TLS socket.
class TCPStream : public Stream {
public:
    using Stream::Stream;

    int read(void* buffer, int size) override;
    int write(const void* data, int size) override;

private:
    template <class Call>
    int transfer(const char* name, const char* resultName, int size, Call call);
};

}  // namespace laspio
