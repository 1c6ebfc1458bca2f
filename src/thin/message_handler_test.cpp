/*
 * Runs sessions over loopback sockets and compares what they answer with the exact bytes expected.
 * Connection holds both ends and steps the handler by hand, so a test decides how the bytes are
 * cut up; one test uses a real event loop and thread instead. The others look at the first bytes
 * of a session, at large messages and at random input.
 */
#include "thin/message_handler.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <random>
#include <thread>

#include "laspio/connection.h"
#include "laspio/socket_event_loop.h"
#include "log/config.h"
#include "peers/server.h"
#include "thin/harlen_client.h"
#include "thin/testing.h"

using laspio::StepStatus;
using testing::ElementsAre;

namespace {

// A session whose handler is stepped by hand.
class Connection {
public:
    Connection() {
        auto socket = std::make_unique<CTCPSocket>();
        // Connecting before accept() works in one thread, because the system completes the
        // connection for a listening socket and keeps it until it is accepted.
        EXPECT_TRUE(socket->connect("127.0.0.1", m_listener.port()));
        m_peer.donateConnectedSocketHandle(m_listener.accept(), "localhost", 0, "", 0);
        m_stream = std::make_unique<laspio::TCPStream>(std::move(socket));
    }

    TestSession& session() { return m_session; }

    // Sends the bytes and steps the handler until as many have been read, since TCP may deliver
    // them in pieces. It stops early once the handler wants to close. Empty input reads nothing
    // and gives Running, as it would otherwise wait for ever.
    StepStatus receive(std::string_view bytes) {
        peers::send(m_peer, bytes);
        StepStatus status = StepStatus::Running;
        for (size_t read = 0; read < bytes.size() && status == StepStatus::Running;) {
            read += size_t(m_stream->fillReadBuffer());
            status = m_handler.process(*m_stream);
        }
        return status;
    }

private:
    peers::Listener m_listener;
    CTCPSocket m_peer;
    std::unique_ptr<laspio::Stream> m_stream;
    TestSession m_session;
    TestHandler m_handler{m_session};
};

TEST(ThinSession, introducesItself) {
    // Fixes the offset at "0", a single character, so that the size and the bytes compared below
    // don't depend on the machine's time zone.
    setenv("TZ", "UTC", 1);
    const int64_t before = clocks::wallSeconds();
    TestSession session;
    session.start();
    const std::string sent = session.takeSent();
    ASSERT_EQ(sent.size(), 35u);
    // The header 03 81 0E 1A announces 26 bytes of payload. 52 is 82, ENV_TIME_OFFSET, with the
    // text "0", and 0A is the length of the ten digits of the start time, which are checked apart.
    EXPECT_EQ(spacedHex(sent.substr(0, 19)),
              "03 81 0E 1A 04 00 00 01 03 32 2E 32 52 01 30 88 82 05 0A");
    EXPECT_GE(std::stoll(sent.substr(19, 10)), before);
    EXPECT_LE(std::stoll(sent.substr(19, 10)), clocks::wallSeconds());
    // 00 ends the environment. The rest is a message of its own: type 81 04 is 0x84,
    // thinCompressReset, with one byte of payload, 1.
    EXPECT_EQ(spacedHex(sent.substr(29)), "00 03 81 04 01 01");

    setenv("TZ", "XXX-14", 1);  // 14 hours east
    TestSession eastern;
    eastern.start();
    // R is 82, ENV_TIME_OFFSET, and \005 the length of "50400", which is 14 * 3600. The octal
    // escape needs all three digits, or it would take in the 5 that follows.
    EXPECT_THAT(eastern.takeSent(), testing::HasSubstr("R\00550400"));
}

TEST(ThinSession, answersHoweverTheBytesArrive) {
    const std::string bytes = fromSpacedHex(
        "02 0B 08 01 02 03 04 05 06 07 08"  // a ping
        "05 01 00 05 A4 34"                 // a request that nobody knows
        "05 88 C0 80 6A 05 03 4B 45 59 02"  // the start of a session
        "02 0B 00");
    // Builds a new connection for each way of cutting, so that no half message is left over from
    // the one before.
    const auto answersTo = [&](auto receive) {
        Connection connection;
        ThinHarlenClient harlen(connection.session());
        signals::has_slots slots;
        std::string started;
        harlen.eventStartSession.connect(&slots, [&](const std::string& key, QuietMode mode) {
            started += key + mode.toString();
        });
        connection.session().startSilently();
        receive(connection);
        return started + " " + connection.session().takeSentHex();
    };
    // KEY2 is the key and mode of the started session. Then come the pong with the ping's eight
    // bytes, the response to request 5 with the code 28, and the empty pong, in the order of the
    // questions.
    const std::string expected = "KEY2 02 0C 08 01 02 03 04 05 06 07 08 04 02 01 05 01 28 02 0C 00";

    const tavlo::Capture log(tavlo::Category::THIN), otherLog(tavlo::Category::NONE);
    // Both ends count: splits at 0 and at the full size pass everything in one call and nothing in
    // the other.
    for (size_t split = 0; split <= bytes.size(); ++split) {
        EXPECT_EQ(answersTo([&](Connection& connection) {
                      connection.receive(bytes.substr(0, split));
                      connection.receive(bytes.substr(split));
                  }),
                  expected)
            << split;
    }
    EXPECT_EQ(answersTo([&](Connection& connection) {
                  for (const char byte : bytes)
                      connection.receive({&byte, 1});
              }),
              expected);
    EXPECT_TRUE(log.contains("Unpacked message of type thinHarlenStartSession"));
    // The payload holds the session's key, which must be masked in this category and mustn't slip
    // into the other one.
    EXPECT_FALSE(log.contains("KEY"));
    EXPECT_FALSE(otherLog.contains("KEY"));
}

TEST(ThinSession, readsLargeMessages) {
    Connection connection;
    connection.session().startSilently();
    const ThinProtocolMessage ping{.type = thinControlPing, .payload = std::string(1'000'000, 'x')};
    // The second round shows that the buffer is in order again after a large message has been
    // taken out of it.
    for (int i = 0; i < 2; ++i) {
        const std::string bytes = ping.packHeader() + ping.payload;
        for (size_t at = 0; at < bytes.size(); at += 10'000)
            EXPECT_EQ(connection.receive(std::string_view(bytes).substr(at, 10'000)),
                      StepStatus::Running);
        // The pong differs from the ping only in its type, which takes one byte in both, so the
        // sizes are equal.
        EXPECT_EQ(connection.session().takeSent().size(), bytes.size());
    }
}

// A peer on a real event loop gets an answer to what it said before the nonsense.
TEST(ThinSession, closesTheConnectionOnABadFrame) {
    // At this level the debug lines about each message stay out, which leaves the error as the
    // only text.
    const tavlo::Capture log(tavlo::Category::THIN, tavlo::Level::NOTICE);
    peers::Listener listener;
    auto socket = std::make_unique<CTCPSocket>();
    ASSERT_TRUE(socket->connect("127.0.0.1", listener.port()));
    CTCPSocket peer;
    peer.donateConnectedSocketHandle(listener.accept(), "localhost", 0, "", 0);

    TestSession session;
    session.startSilently();
    laspio::SocketEventLoop loop;
    auto connection = std::make_unique<laspio::Connection>(
        std::make_unique<laspio::TCPStream>(std::move(socket)));
    connection->addProtocolHandler(std::make_unique<TestHandler>(session));
    loop.addConnection(std::move(connection));
    std::thread thread([&] { loop.run(); });

    // A ping with "A", then a header length of 1, which can't be right, then a ping with "B" that
    // must get no answer.
    peers::send(peer, fromSpacedHex("02 0B 01 41 01 02 0B 01 42"));
    // readAll() returns when the session's side closes, so this also waits for the loop to have
    // dealt with the bad frame.
    EXPECT_EQ(spacedHex(peers::readAll(peer)), "02 0C 01 41");
    loop.stop();
    // The thread uses the session and the loop by reference, so it has to end before they do.
    thread.join();
    EXPECT_THAT(log.texts(), ElementsAre("Malformed thin protocol frame, closing connection"));
}

// Bytes that mean nothing, and frames that are well-formed but for what stands in them.
TEST(ThinSession, survivesWhateverArrives) {
    // The fixed seed gives the same messages in each run, so a failure can be repeated.
    std::mt19937 random(8);
    const auto below = [&random](size_t limit) { return random() % limit; };
    const uint32_t types[] = {
        thinResponse,
        thinCompressStream,
        thinChannelData,
        thinControlPing,
        thinControlPong,
        thinControlSetAtom,
        thinControlQuitPending,
        thinControlQuit,
        thinCompressReset,
        thinControlSetEnvironment,
        thinControlSetTranslations,
        thinControlNeedEnvironment,
        thinClipboardGetContents,
        thinClipboardSetContents,
        thinServerResourceResponse,
        thinHarlenAuthenticateSuccess,
        thinHarlenStartSession,
        thinHarlenBroadcastWakeup,
    };
    const auto randomBytes = [&](size_t size) {
        std::string bytes(size, '\0');
        // Small numbers are lengths that fit, so that they lead further.
        for (char& byte : bytes)
            byte = char(below(4) ? below(8) : below(256));
        return bytes;
    };
    for (int round = 0; round < 500; ++round) {
        const tavlo::Capture log(tavlo::Category::THIN, tavlo::Level::ERROR);
        Connection connection;
        ThinHarlenClient harlen(connection.session());
        // Lets the session pack its own answers too, so that random resets and packed messages
        // meet a codec in use.
        connection.session().setCompressionEnabled(true);
        connection.session().startSilently();
        StepStatus status = StepStatus::Running;
        for (int i = 0; i < 50 && status == StepStatus::Running; ++i) {
            const ThinProtocolMessage message{.type = types[below(std::size(types))],
                                              .flags = uint32_t(below(2)),
                                              .payload = randomBytes(below(30))};
            // About one time in twenty the bytes have no proper frame. The others are framed
            // correctly, so that they get past deframe() to the handlers of their type.
            status = connection.receive(below(20) ? message.packHeader() + message.payload
                                                  : randomBytes(below(30)));
        }
        // Closing and its log line go together: neither may happen without the other.
        EXPECT_EQ(log.contains("closing connection"), status == StepStatus::Close);
    }
}

}  // namespace
