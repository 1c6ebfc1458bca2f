#include "ipc/message_stream.h"

#include <algorithm>
#include <boost/endian/conversion.hpp>
#include <utility>

#include "log/log.h"
#include "runtime/thread.h"

namespace ipc {

using std::chrono::milliseconds;

namespace {

constexpr size_t headerSize = 4;
// What a peer may make this process hold.
constexpr int32_t maxLength = 64 << 20;

// The last byte of a message tells what it is.
constexpr std::string_view inBand = "I";
constexpr std::string_view outOfBand = "O";

constexpr std::string_view closeForReadSignal = "CFR";
constexpr std::string_view closeForWriteSignal = "CFW";

constexpr host::ErrorCode brokenPipe = 109;
constexpr host::ErrorCode cancelled = 1223;
constexpr host::ErrorCode timedOut = 1460;

unsigned char* header(std::string& frame) {
    return reinterpret_cast<unsigned char*>(frame.data());
}

// Ends early when the calling thread is asked to stop.
host::Wait waitFor(int timeout) {
    return {milliseconds(std::max(timeout, 0)), &AThread::current().stopFlag()};
}

[[noreturn]] void throwFailure(host::ErrorCode code) {
    throw StreamError(code == cancelled ? "the thread is cancelled"
                                        : "error on stream " + std::to_string(code));
}

}  // namespace

MessageStream::MessageStream(host::Pipe pipe) : m_pipe(std::move(pipe)) {}

MessageStream::~MessageStream() {
    if (const size_t unsent = m_pipe.close())
        LOG(UTIL, WARNING) << "MessageStream was destroyed and could not flush " << unsent
                           << " bytes of data to send";
}

bool MessageStream::readMessage(std::string& message, int timeout) {
    if (m_closedForRead)
        throw StreamError("closed for read");
    const host::Waiting waiting(waitFor(timeout));
    while (!takeMessage(message)) {
        if (!receive(waiting.rest()))
            return false;
    }
    return true;
}

bool MessageStream::takeMessage(std::string& message) {
    if (m_received.size() < headerSize)
        return false;
    const int32_t length = std::max(boost::endian::load_little_s32(header(m_received)), 0);
    if (length > maxLength)
        throw StreamError("message too long");
    const size_t end = headerSize + length;
    if (m_received.size() < end)
        return false;
    message.assign(m_received, headerSize, length);
    m_received.erase(0, end);
    m_received.shrink_to_fit();  // it may have been the one long message among short ones
    return true;
}

// False when nothing came in time.
bool MessageStream::receive(host::Wait wait) {
    const auto count = m_pipe.read(m_buffer, wait);
    if (count) {
        m_received.append(m_buffer.data(), *count);
        return true;
    }
    if (count.code() == timedOut)
        return false;
    if (m_closedForRead)
        throw StreamError("closed for read");
    if (count.code() == brokenPipe)
        throw StreamEnd("EOF", false);
    throwFailure(count.code());
}

bool MessageStream::writeMessage(std::string_view message, int timeout) {
    return writeFrame(message, {}, waitFor(timeout));
}

bool MessageStream::writeFrame(std::string_view message, std::string_view end, host::Wait wait) {
    if (wait.abort && *wait.abort)
        throwFailure(cancelled);
    if (m_closedForWrite)
        throw StreamError("the pipe has been closed");
    const size_t length = message.size() + end.size();
    if (length > size_t(maxLength))
        throw StreamError("message too long");

    std::string frame;
    frame.reserve(headerSize + length);
    frame.resize(headerSize);
    boost::endian::store_little_s32(header(frame), int32_t(length));
    frame.append(message).append(end);

    const host::ErrorCode error = m_pipe.write(frame, wait);
    if (error == brokenPipe) {
        m_closedForWrite = true;
        throw StreamError("the pipe has been closed");
    }
    if (error && error != timedOut)
        throwFailure(error);
    return !error;
}

void MessageStream::close() {
    m_closedForRead = true;
    m_closedForWrite = true;
    m_pipe.close();
}

PeerIdentity MessageStream::peerIdentity() {
    const std::lock_guard lock(m_identityMutex);
    if (!m_identity)
        m_identity = computePeerIdentity(m_pipe);
    return *m_identity;
}

bool MessageStreamWithCloseSignaling::readMessage(std::string& message, int timeout) {
    if (m_closedForRead)
        throw std::runtime_error("MessageStreamWithCloseSignaling -- has been closed for read");
    if (!MessageStream::readMessage(message, timeout))
        return false;
    if (message.empty())
        throw std::runtime_error("MessageStreamWithCloseSignaling -- missing xband marker");

    const char marker = message.back();
    message.pop_back();
    if (marker == outOfBand[0]) {
        obey(message);
        return false;
    }
    if (marker != inBand[0])
        throw std::runtime_error(
            std::string("MessageStreamWithCloseSignaling -- unhandled marker '") + marker + "'");
    if (m_closedForReceive) {
        LOG(UTIL, DBG1) << "discarding ipc message because this stream has been closed for "
                           "receive [ "
                        << message.size() << " bytes]";
        return false;
    }
    return true;
}

void MessageStreamWithCloseSignaling::obey(std::string_view signal) {
    if (signal == closeForReadSignal) {
        closeForWrite();
    } else if (signal == closeForWriteSignal) {
        m_closedForReceive = true;
        throw StreamEnd("in-band finished", true);
    } else {
        LOG(UTIL, WARNING) << "ignoring unknown out of band ipc message [" << signal.substr(0, 100)
                           << "]";
    }
}

bool MessageStreamWithCloseSignaling::writeMessage(std::string_view message, int timeout) {
    if (m_closedForWrite)
        throw std::runtime_error("MessageStreamWithCloseSignaling -- has been closed for write");
    return writeFrame(message, inBand, waitFor(timeout));
}

void MessageStreamWithCloseSignaling::closeForRead() {
    if (m_closedForReceive || m_closedForRead)
        return;
    if (signal(closeForReadSignal, "read", "receive"))
        m_closedForRead = true;
    MessageStream::closeForRead();
}

void MessageStreamWithCloseSignaling::closeForWrite() {
    if (!m_closedForWrite.exchange(true))
        signal(closeForWriteSignal, "write", "send");
}

// Also from a thread that has been asked to stop.
bool MessageStreamWithCloseSignaling::signal(std::string_view text, std::string_view side,
                                             std::string_view purpose) try {
    if (writeFrame(text, outOfBand, {std::chrono::seconds(3)}))
        return true;
    LOG(UTIL, WARNING) << "timeout sending close-for-" << side;
    return false;
} catch (const std::exception& error) {
    LOG(UTIL, WARNING) << "ignoring exception while closing ipc server stream for " << purpose
                       << " -- " << error.what();
    return false;
}

}  // namespace ipc
