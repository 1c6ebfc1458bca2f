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

// The stream has failed or is closed, or the calling thread has been asked to stop.
class StreamError : public std::runtime_error {
    using std::runtime_error::runtime_error;
};

// The peer sends no more messages.
class StreamEnd : public std::runtime_error {
public:
    StreamEnd(const std::string& text, bool moreMayCome)
        : std::runtime_error(text), m_moreMayCome(moreMayCome) {}

    // The peer has only said so and the connection stands: go on reading, as this side may still
    // be told to stop sending.
    bool moreMayCome() const { return m_moreMayCome; }

private:
    bool m_moreMayCome;
};

// Whole messages over a local connection. On the wire each is its length, four bytes with the
// lowest first, and its bytes.
//
// One thread reads, any thread writes. Time-outs are milliseconds; 0 and less mean a look without
// waiting. A thread that is asked to stop leaves a call within 250 ms.
class MessageStream {
public:
    explicit MessageStream(host::Pipe pipe);
    virtual ~MessageStream();
    MessageStream(const MessageStream&) = delete;
    MessageStream& operator=(const MessageStream&) = delete;

    // False when there was no whole message in time; the next call goes on where this one stopped.
    virtual bool readMessage(std::string& message, int timeout);

    // True when the message is on its way; it arrives also when the peer takes it later than the
    // time allows. False when an earlier one is still on its way and this one wasn't sent.
    virtual bool writeMessage(std::string_view message, int timeout);

    virtual void closeForRead() { m_closedForRead = true; }
    virtual void closeForWrite() { m_closedForWrite = true; }
    // Ends the connection, also for threads that wait in a call.
    void close();

    // Found out once and the same from then on. Throws PeerIdentityError.
    PeerIdentity peerIdentity();

protected:
    // The message with `end` behind it.
    bool writeFrame(std::string_view message, std::string_view end, host::Wait wait);

private:
    bool takeMessage(std::string& message);
    bool receive(host::Wait wait);

    host::Pipe m_pipe;
    std::atomic<bool> m_closedForRead = false;
    std::atomic<bool> m_closedForWrite = false;

    // Only for the thread that reads.
    std::array<char, 16384> m_buffer;
    std::string m_received;  // what hasn't been taken as a message yet

    std::mutex m_identityMutex;
    std::optional<PeerIdentity> m_identity;
};

// Messages, and beside them the news that one side stops sending or reading. A byte at the end of
// each message on the wire tells which of both it is. This is what the agent's processes speak.
class MessageStreamWithCloseSignaling : public MessageStream {
public:
    using MessageStream::MessageStream;

    // Throws StreamEnd "in-band finished" when the peer stops sending.
    bool readMessage(std::string& message, int timeout) override;
    bool writeMessage(std::string_view message, int timeout) override;

    // These tell the peer and never throw. It answers the first by sending no more.
    void closeForRead() override;
    void closeForWrite() override;

private:
    void obey(std::string_view signal);
    bool signal(std::string_view text, std::string_view side, std::string_view purpose);

    std::atomic<bool> m_closedForWrite = false;    // except for signals
    std::atomic<bool> m_closedForReceive = false;  // the peer sends no more
    std::atomic<bool> m_closedForRead = false;     // and the peer knows
};

}  // namespace ipc
