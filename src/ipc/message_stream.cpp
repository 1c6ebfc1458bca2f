/*
 * Cuts the byte stream of a pipe into messages and puts messages into frames. Reading collects
 * bytes in m_received until a whole frame is there, takes it out and looks at its last byte:
 * messages go to the caller, news to obey(). Writing builds a frame and passes it on in one piece.
 * The closing calls send news through the same path, and atomic flags tell the reading and writing
 * threads what has been closed.
 */
#include "ipc/message_stream.h"

#include <algorithm>
#include <boost/endian/conversion.hpp>
#include <utility>

#include "log/log.h"

namespace ipc {

using host::Error;

namespace {

// The length counts the marker but not the header: "abc" travels as 4, 0, 0, 0, then "abc" and
// 'I', eight bytes in all.
constexpr size_t headerSize = 4;
// What a peer may make a process hold.
constexpr size_t longestToServer = 1 << 20, longestToClient = 8 << 20;

// The last byte of what is sent.
constexpr char inBand = 'I';
constexpr char outOfBand = 'O';

constexpr std::string_view closeForReadNews = "CFR";
constexpr std::string_view closeForWriteNews = "CFW";

}  // namespace

// The limits mirror each other: what a server may read at most, 1 MiB, is what a client may write,
// and the other way round with 8 MiB.
MessageStream::MessageStream(host::Pipe pipe, Side side)
    : m_pipe(std::move(pipe)),
      m_longestToRead(side == Side::Server ? longestToServer : longestToClient),
      m_longestToWrite(side == Side::Server ? longestToClient : longestToServer) {}

MessageStream::~MessageStream() {
    if (const size_t unsent = m_pipe.close())
        LOG(UTIL, WARNING) << "MessageStream was destroyed and could not flush " << unsent
                           << " bytes of data to send";
}

std::optional<std::string> MessageStream::readMessage(host::Wait wait) {
    if (m_closedForRead)
        throw StreamError(m_peerKnows
                              ? "MessageStreamWithCloseSignaling -- has been closed for read"
                              : "closed for read");
    // One limit for the whole call: each receive() gets the time that is left, so a peer that
    // sends byte by byte can't prolong it.
    const host::Waiting waiting(wait);
    while (!hasMessage()) {
        if (!receive(waiting.rest()))
            return {};
    }
    // The frame stays in m_received, so later reads fail in the same way; there is no skipping to
    // the next message.
    if (nextLength() > m_longestToRead)
        throw StreamError("message too long");

    std::string message = m_received.substr(headerSize, nextLength());
    // Taken out before the marker is checked, so after an error below the next call starts at the
    // following frame.
    m_received.erase(0, headerSize + message.size());
    if (m_received.capacity() > m_buffer.size())  // after the one long message among short ones
        m_received.shrink_to_fit();

    // A length of zero, or a negative one that nextLength() has turned into zero, leaves no room
    // for a marker.
    if (message.empty())
        throw StreamError("MessageStreamWithCloseSignaling -- missing xband marker");
    const char marker = message.back();
    message.pop_back();
    if (marker == outOfBand) {
        obey(message);
        return {};
    }
    if (marker != inBand)
        throw StreamError(std::string("MessageStreamWithCloseSignaling -- unhandled marker '") +
                          marker + "'");
    // After CFW messages are dropped, but news has been dealt with above and still counts.
    if (m_closedForReceive) {
        LOG(UTIL, DBG1) << "discarding ipc message because this stream has been closed for "
                           "receive [ "
                        << message.size() << " bytes]";
        return {};
    }
    return message;
}

// The size is checked first because nextLength() reads four bytes. A length over the limit counts
// as a message at once, so that readMessage() refuses it without collecting its bytes.
bool MessageStream::hasMessage() const {
    return m_received.size() >= headerSize &&
           (nextLength() > m_longestToRead || m_received.size() - headerSize >= nextLength());
}

size_t MessageStream::nextLength() const {
    const auto* header = reinterpret_cast<const unsigned char*>(m_received.data());
    // The length is signed on the wire: ff ff ff ff is -1 and becomes 0 here, not a huge size.
    return std::max(boost::endian::load_little_s32(header), 0);
}

// False when nothing came in time.
bool MessageStream::receive(host::Wait wait) {
    const auto count = m_pipe.read(m_buffer, wait);
    // What was read may be part of a frame or several frames; readMessage() sorts that out.
    if (count) {
        m_received.append(m_buffer.data(), *count);
        return true;
    }
    if (count.code() == Error::TimedOut || count.code() == Error::Cancelled)
        return false;
    // close() on another thread makes the read fail. The flag is looked at before the error, so
    // the caller hears of the closing and not of a broken pipe.
    if (m_closedForRead)
        throw StreamError("closed for read");
    if (count.code() == Error::Disconnected)
        throw StreamEnd("EOF", false);
    LOG(NONE, ERROR) << "NamedPipe::Read -- ReadFile returned an error: " << count.code();
    throw StreamError("error on stream " + std::to_string(count.code()));
}

// No bytes fit into no buffer, so it returns as soon as there are some.
void MessageStream::waitForData() {
    static_cast<void>(m_pipe.read({}, {}));
}

void MessageStream::obey(std::string_view news) {
    if (news == closeForReadNews) {
        // The answer the peer waits for: closeForWrite() sends CFW back, from the thread that
        // reads.
        closeForWrite();
    } else if (news == closeForWriteNews) {
        // Set before the throw, so that the caller can go on reading: later messages are dropped
        // and news is still obeyed.
        m_closedForReceive = true;
        throw StreamEnd("in-band finished", true);
    } else {
        LOG(UTIL, WARNING) << "ignoring unknown out of band ipc message [" << news.substr(0, 100)
                           << "]";
    }
}

bool MessageStream::writeMessage(std::string_view message, host::Wait wait) {
    // Checked here and not in writeFrame(), since news must still get out after the stream is
    // closed for writing.
    if (m_closedForWrite)
        throw StreamError("MessageStreamWithCloseSignaling -- has been closed for write");
    return writeFrame(message, inBand, wait);
}

bool MessageStream::writeFrame(std::string_view message, char marker, host::Wait wait) {
    if (wait.abort && *wait.abort)
        return false;
    // The limit includes the marker: a client's longest message is 1048575 bytes, one less than 1
    // MiB.
    const size_t length = message.size() + sizeof marker;
    if (length > m_longestToWrite)
        throw std::runtime_error("message too long");

    // Header, text and marker go into one buffer and one write, because other threads may be
    // writing at the same time.
    std::string frame;
    frame.reserve(headerSize + length);
    frame.resize(headerSize);
    boost::endian::store_little_s32(reinterpret_cast<unsigned char*>(frame.data()),
                                    int32_t(length));
    frame.append(message) += marker;

    const host::ErrorCode error = m_pipe.write(frame, wait);
    if (error == Error::Disconnected)
        throw StreamError("the pipe has been closed");
    if (error && error != Error::TimedOut && error != Error::Cancelled) {
        LOG(NONE, ERROR) << "NamedPipe::Write -- WriteFile return an error: " << error;
        throw StreamError("ipc::ByteStream_NamedPipe -- failed (" + std::to_string(error) + ")");
    }
    return !error;
}

void MessageStream::closeForRead() {
    if (m_closedForReceive || m_peerKnows)
        return;
    // m_peerKnows is set before m_closedForRead, as readMessage() picks its text by it. If the
    // news didn't get out it stays false, and another call tries again.
    m_peerKnows = tell(closeForReadNews, "read", "receive");
    m_closedForRead = true;
}

void MessageStream::closeForWrite() {
    // The exchange lets one caller send the news, even when obey() and another thread get here
    // together. The flag is up before the news goes out, so messages begun later are refused.
    if (!m_closedForWrite.exchange(true))
        tell(closeForWriteNews, "write", "send");
}

bool MessageStream::tell(std::string_view news, std::string_view side,
                         std::string_view purpose) try {
    // Limited to three seconds, so a peer that doesn't read can't hold up the closing for good.
    // Failures end in the log and as false.
    if (writeFrame(news, outOfBand, {std::chrono::seconds(3)}))
        return true;
    LOG(UTIL, WARNING) << "timeout sending close-for-" << side;
    return false;
} catch (const std::exception& error) {
    LOG(UTIL, WARNING) << "ignoring exception while closing ipc server stream for " << purpose
                       << " -- " << error.what();
    return false;
}

void MessageStream::close() {
    // Before the pipe is closed, so that a reader woken by it finds the flag and throws "closed
    // for read".
    m_closedForRead = true;
    m_pipe.close();
}

PeerIdentity MessageStream::peerIdentity() {
    const std::lock_guard lock(m_identityMutex);
    // The lock is held while the identity is found out, so a second caller waits for the result.
    // If that throws, nothing is stored and the next call tries again.
    if (!m_identity)
        m_identity = computePeerIdentity(m_pipe);
    return *m_identity;
}

}  // namespace ipc
