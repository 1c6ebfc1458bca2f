/*
 * Checks the wire format and the closing rules of ipc::MessageStream from outside. The stream
 * under test is the server's end; the other end is a bare socket that sends and compares literal
 * bytes, so a mistake made alike in reading and writing would still show. The read() helper turns
 * each outcome into a string, which lets a test compare messages, timeouts and errors in the same
 * way.
 */
#include "ipc/message_stream.h"

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/un.h>

#include <algorithm>
#include <cstring>
#include <memory>
#include <thread>
#include <vector>

#include "host/testing.h"

using namespace std::chrono_literals;
using namespace std::string_literals;

namespace {

// A client that knows nothing of this program but the bytes on the wire.
class BareClient {
public:
    explicit BareClient(const std::string& path) : m_socket(socket(AF_UNIX, SOCK_STREAM, 0)) {
        // Zeroed, and the copy below leaves the last byte alone, so the path always ends in a
        // zero.
        sockaddr_un address{AF_UNIX, {}};
        strncpy(address.sun_path, path.c_str(), sizeof address.sun_path - 1);
        if (::connect(m_socket.get(), reinterpret_cast<sockaddr*>(&address), sizeof address) != 0)
            throw std::runtime_error("can't connect to " + path);
    }

    void send(std::string_view bytes) {
        // Without MSG_NOSIGNAL, sending to a stream that has closed would raise SIGPIPE and end
        // the test process.
        EXPECT_EQ(::send(m_socket.get(), bytes.data(), bytes.size(), MSG_NOSIGNAL),
                  ssize_t(bytes.size()));
    }
    std::string receive(size_t size) {
        std::string bytes(size, '\0');
        // MSG_WAITALL waits for the full size, so a shorter result means that the connection has
        // ended. An error, -1, becomes an empty string.
        bytes.resize(
            std::max<ssize_t>(recv(m_socket.get(), bytes.data(), bytes.size(), MSG_WAITALL), 0));
        return bytes;
    }
    void leave() { m_socket = host::Descriptor(); }

private:
    host::Descriptor m_socket;
};

class MessageStream : public testing::Test {
protected:
    // What comes of reading: a message, "nothing", or the text of the exception.
    std::string read(host::Wait wait = {}) {
        try {
            return m_stream->readMessage(wait).value_or("nothing");
        } catch (const std::exception& error) {
            return error.what();
        }
    }

    host::TestHost m_machine;
    host::PipeListener m_listener = *host::PipeListener::open("agent", {});
    // The order of these members matters: the listener must be open before the client connects,
    // and the client must have connected before accept() below can return.
    BareClient m_client{m_machine.path() + "run/agent"};
    std::unique_ptr<ipc::MessageStream> m_stream = std::make_unique<ipc::MessageStream>(
        *m_listener.accept({}), ipc::MessageStream::Side::Server);
};

TEST_F(MessageStream, goesOnWhereTheLastReadStopped) {
    // Seven of the eight bytes of a frame, one at a time; its marker is still to come. The suffix
    // s keeps the zeros, at which a plain literal would be cut off.
    for (const char byte : "\4\0\0\0abc"s) {
        m_client.send({&byte, 1});
        EXPECT_EQ(read({0ms}), "nothing");
    }
    // The first byte completes "abc". Then come an empty message, which is a length of 1 and its
    // marker, and "de", and at last a frame that lacks its marker.
    m_client.send("I\1\0\0\0I\3\0\0\0deI\2\0\0\0f"s);
    EXPECT_EQ(read(), "abc");
    EXPECT_EQ(read(), "");
    EXPECT_EQ(read(), "de");
    EXPECT_EQ(read({0ms}), "nothing");
    m_client.leave();
    // The unfinished frame is not handed out when the connection ends.
    EXPECT_EQ(read(), "EOF");
}

TEST_F(MessageStream, stopsSendingWhenThePeerStopsReading) {
    m_client.send("\4\0\0\0CFRO"s);
    EXPECT_EQ(read(), "nothing");
    // Eight bytes: the length 4, then CFW and its marker O.
    EXPECT_EQ(m_client.receive(8), "\4\0\0\0CFWO"s);
    EXPECT_THROW(m_stream->writeMessage("more", {0ms}), std::runtime_error);

    m_stream->closeForWrite();  // has nothing left to say
    m_stream->closeForRead();
    m_stream->closeForRead();
    m_stream.reset();
    // Asks for far more than is expected: the eight bytes of one CFR, and then the end of the
    // connection, show that neither the second closeForRead() nor the closeForWrite() above sent
    // anything.
    EXPECT_EQ(m_client.receive(100), "\4\0\0\0CFRO"s);
}

TEST_F(MessageStream, tellsOnceThatThePeerStopsSending) {
    // Behind CFW wait a late message, unknown news and CFR.
    m_client.send("\4\0\0\0CFWO\5\0\0\0lateI\3\0\0\0??O\4\0\0\0CFRO"s);
    EXPECT_THROW(m_stream->readMessage({}), ipc::StreamEnd);
    EXPECT_TRUE(m_stream->writeMessage("answer", {0ms}));
    // Three reads with three reasons: the late message is dropped, the unknown news ignored, and
    // CFR obeyed.
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ(read(), "nothing");
    // 11 bytes for "answer", whose length 7 includes the marker, and 8 for the CFW that answers
    // CFR.
    EXPECT_EQ(m_client.receive(19), "\7\0\0\0answerI\4\0\0\0CFWO"s);
}

TEST_F(MessageStream, refusesWhatIsNoMessage) {
    // The last case has to stay last: its length, 0x100001, is one over the server's 1 MiB, and
    // such a header is never taken out, so later reads would fail on it too.
    const struct {
        std::string bytes, error;
    } cases[] = {
        {"\0\0\0\0"s, "MessageStreamWithCloseSignaling -- missing xband marker"},
        {"\xff\xff\xff\xff"s, "MessageStreamWithCloseSignaling -- missing xband marker"},
        {"\2\0\0\0aX"s, "MessageStreamWithCloseSignaling -- unhandled marker 'X'"},
        {"\1\0\x10\0"s, "message too long"},
    };
    for (const auto& test : cases) {
        m_client.send(test.bytes);
        EXPECT_EQ(read(), test.error);
    }
    // With the marker this is one byte more than a server may write. It is refused before anything
    // is sent, so the next message goes through.
    EXPECT_THROW(m_stream->writeMessage(std::string(8 << 20, 'x'), {0ms}), std::runtime_error);
    EXPECT_TRUE(m_stream->writeMessage("still fine", {0ms}));
}

TEST_F(MessageStream, waitingForDataLeavesItToTheReader) {
    std::thread waiter([this] { m_stream->waitForData(); });
    m_client.send("\2\0\0\0aI\2\0\0\0bI"s);
    waiter.join();
    // The waiter has returned but taken nothing, so the bytes are still with the system and
    // hasMessage() doesn't see them.
    EXPECT_FALSE(m_stream->hasMessage());
    EXPECT_EQ(read({0ms}), "a");
    // Both frames were sent at once, and the read that found "a" brought "b" along.
    EXPECT_TRUE(m_stream->hasMessage());
    EXPECT_EQ(read({0ms}), "b");
    EXPECT_FALSE(m_stream->hasMessage());

    std::thread nextWaiter([this] { m_stream->waitForData(); });
    m_stream->close();
    nextWaiter.join();
}

TEST_F(MessageStream, closingEndsAReadAtOnce) {
    std::thread closer([this] { m_stream->close(); });
    // Holds whether the closer comes before the read or during it: the flag is checked at the
    // start and again when the pipe's read fails.
    EXPECT_EQ(read(), "closed for read");
    closer.join();
    EXPECT_THROW(m_stream->writeMessage("more", {0ms}), ipc::StreamError);
    EXPECT_EQ(m_client.receive(1), "");
}

// The reading thread answers the peer's wish to read no more while others write.
TEST_F(MessageStream, framesStayWholeWhoeverWrites) {
    constexpr int size = 50'000;
    std::vector<std::thread> threads;
    for (char c = 'a'; c < 'd'; ++c)
        threads.emplace_back([this, text = std::string(size, c)] {
            // Ends by the exception alone, once CFR has closed the stream for writing. A full pipe
            // just gives false, and the loop tries again.
            EXPECT_THROW(while (true) m_stream->writeMessage(text, {0ms}), std::runtime_error);
        });
    threads.emplace_back([this] { EXPECT_EQ(read(), "nothing"); });

    for (int i = 0; i < 100; ++i) {
        // 50,000 letters and the marker make 50001, which is 0xC351, lowest byte first. A frame
        // mixed from two writers would break this or the comparison below.
        ASSERT_EQ(m_client.receive(4), "\x51\xC3\0\0"s);
        const std::string text = m_client.receive(size + 1);
        ASSERT_TRUE(text == std::string(size, text[0]) + "I");
    }
    m_client.send("\4\0\0\0CFRO"s);
    // Frames written before the closing are still in the pipe. They are read away until a header
    // with length 4 shows up, which is the CFW.
    while (m_client.receive(4) != "\4\0\0\0"s)
        m_client.receive(size + 1);
    EXPECT_EQ(m_client.receive(4), "CFWO");
    for (std::thread& thread : threads)
        thread.join();
}

}  // namespace
