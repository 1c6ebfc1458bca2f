#pragma once

#include <array>
#include <atomic>
#include <mutex>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>

#include "host/pipe.h"
#include "ipc/peer_identity.h"

namespace ipc {

// The stream has failed or is closed.
class StreamError : public std::runtime_error {
    using std::runtime_error::runtime_error;
};

// The peer sends no more messages. It may still take some, and tell that it doesn't any more.
class StreamEnd : public StreamError {
public:
    StreamEnd(const std::string& text, bool moreMayCome)
        : StreamError(text), m_moreMayCome(moreMayCome) {}

    bool moreMayCome() const { return m_moreMayCome; }  // false: the connection has ended

private:
    bool m_moreMayCome;
};

// Whole messages over a local connection, and beside them the news that one side stops sending or
// reading. This is what the agent's processes speak.
//
// On the wire a message is its length, four bytes with the lowest first, and its bytes, the last of
// which tells news from messages.
//
// One thread reads, any thread writes.
class MessageStream {
public:
    // Whose end it is. Any local user may write to a server, so that takes shorter messages.
    enum class Side { Client, Server };

    MessageStream(host::Pipe pipe, Side side);
    ~MessageStream();
    MessageStream(const MessageStream&) = delete;
    MessageStream& operator=(const MessageStream&) = delete;

    // Nothing when the wait is over, or when there was only news. The next call goes on where this
    // one stopped.
    std::optional<std::string> readMessage(host::Wait wait);
    // Whether the next call finds one without asking the system.
    bool hasMessage() const;
    // Returns when there is something to receive or the stream has ended. It takes nothing, so it
    // may wait on one thread while another reads.
    void waitForData();

    // True when the message is on its way; it arrives also when the peer takes it later than the
    // wait allows. False when an earlier one is still on its way and this one wasn't sent. Throws
    // std::runtime_error for a message that is too long, after which the stream is as good as ever.
    bool writeMessage(std::string_view message, host::Wait wait);

    // These tell the peer and never throw. It answers the first by sending no more.
    void closeForRead();
    void closeForWrite();
    // Ends the connection, also for threads that wait in a call.
    void close();

    // Found out once and the same from then on. Throws PeerIdentityError.
    PeerIdentity peerIdentity();

private:
    size_t nextLength() const;
    bool receive(host::Wait wait);
    void obey(std::string_view news);
    bool writeFrame(std::string_view message, char marker, host::Wait wait);
    bool tell(std::string_view news, std::string_view side, std::string_view purpose);

    host::Pipe m_pipe;
    const size_t m_longestToRead, m_longestToWrite;  // with the last byte
    std::atomic<bool> m_closedForRead = false;
    std::atomic<bool> m_peerKnows = false;         // of that
    std::atomic<bool> m_closedForWrite = false;    // except for news
    std::atomic<bool> m_closedForReceive = false;  // the peer sends no more

    // Only for the thread that reads.
    std::array<char, 16384> m_buffer;
    std::string m_received;  // what hasn't been taken as a message yet

    std::mutex m_identityMutex;
    std::optional<PeerIdentity> m_identity;
};

}  // namespace ipc
