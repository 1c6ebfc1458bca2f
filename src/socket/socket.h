#pragma once

#include <cstdint>
#include <string>
#include <string_view>

using SOCKET = uint64_t;
inline constexpr SOCKET invalidSocket = ~SOCKET(0);

// What TCP and UDP sockets have in common: they own a handle and say what went wrong.
//
// A socket is used by one thread at a time. Failed set-up and misuse throw std::runtime_error;
// a transfer that fails returns a host::SocketError, which errorText() puts into words. What waits
// for the network does so without limit, unless a SocketWatch sets one.
class ASocket {
public:
    virtual ~ASocket();
    ASocket(const ASocket&) = delete;
    ASocket& operator=(const ASocket&) = delete;

    SOCKET getHandle(bool throwIfInvalid = false) const;
    void releaseHandle() { m_handle = invalidSocket; }  // somebody else closes it
    virtual void close();

    // Ends receiving (0), sending (1) or both (2). When sending ends, what the peer had sent
    // already is thrown away, as closing with unread data would cost the peer our last words.
    virtual void shutdown(int how);

    // Of all reads and writes, without what TLS adds.
    uint64_t bytesRead() const { return m_bytesRead; }
    uint64_t bytesWritten() const { return m_bytesWritten; }

    // Whether there is more to read than the system knows of.
    virtual bool hasPendingData() const { return false; }

    // Stands in every text about a socket that goes on with the connection of another.
    const std::string& label() const { return m_label; }

    static std::string errorText(int code);

protected:
    ASocket() = default;

    void adoptHandle(SOCKET handle);
    [[noreturn]] void fail(std::string_view method, std::string_view detail) const;

    std::string m_label;
    uint64_t m_bytesRead = 0, m_bytesWritten = 0;

private:
    SOCKET m_handle = invalidSocket;  // never blocks a system call
};
