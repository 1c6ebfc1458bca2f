/*
 * Checks what both ends of a session share: the start, the packed stream, pings, atoms, quitting
 * and translations. Packed messages form one stream in each direction, so packer and unpacker must
 * see the same messages in the same order. Peer unpacks what a session has sent, while the
 * fixture's m_codec packs what the session receives. Several tests break that stream on purpose
 * and check that a reset brings both ends together again. Failures are recognised by their log
 * lines, which a Capture collects as long as it lives.
 */
#include "thin/protocol.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <boost/endian/conversion.hpp>
#include <functional>
#include <limits>

#include "log/config.h"
#include "thin/stream_zlib.h"
#include "thin/testing.h"
#include "thin/translations.h"

using testing::ElementsAre;
using testing::IsEmpty;
using testing::StartsWith;

namespace {

// The form in which a pong carries its time: eight bytes, lowest first, whatever the machine's own
// order is.
std::string asPayload(int64_t number) {
    char bytes[8];
    boost::endian::store_little_s64(reinterpret_cast<unsigned char*>(bytes), number);
    return {bytes, sizeof bytes};
}

// Reads what a session has sent, message by message.
class Peer : public TestSession {
public:
    // Compression isn't enabled here, but that concerns only what this end sends: it unpacks all
    // the same.
    Peer() {
        startSilently();
        messageReceived.connect(&m_slots, [this](const ThinProtocolMessage& message) {
            m_payloads.push_back(message.payload);
        });
    }
    // The unpacking goes on from one call to the next, so packed messages have to be given in the
    // order in which they were sent, and from the first one of their stream.
    std::vector<std::string> read(std::string_view bytes) {
        ThinProtocolMessage message;
        while (deframe(bytes, message) == Deframed::Complete)
            processMessage(message);
        // deframe takes each whole message off the front, so a rest would be one that was cut off.
        EXPECT_EQ(bytes, "");
        return std::exchange(m_payloads, {});
    }

private:
    std::vector<std::string> m_payloads;
    signals::has_slots m_slots;
};

class ThinProtocolTest : public testing::Test {
protected:
    ThinProtocolTest() {
        m_session.setCompressionEnabled(true);
        m_session.startSilently();
    }
    // A message as the peer packs it, which announces `size` bytes.
    void receivePacked(std::string_view frame, uint32_t size) {
        // The size is written as given, true or not, so that a test can announce a wrong one. Each
        // call moves m_codec on, even if the session then drops the message.
        WireProtocolWriter payload;
        payload.writeVariableInt(size);
        payload.writeString(m_codec->compress(frame).value());
        m_session.receive(thinCompressStream, payload.takeBytes());
    }

    TestSession m_session;
    // The peer's half of the stream towards m_session. A test replaces it when the peer is to
    // begin anew.
    std::unique_ptr<nspw::StreamZlib> m_codec = std::make_unique<nspw::StreamZlib>();
    signals::has_slots m_slots;
};

TEST_F(ThinProtocolTest, sendsNothingBeforeItsStart) {
    TestSession session;
    const tavlo::Capture log(tavlo::Category::NONE);
    session.sendPing();
    EXPECT_THAT(session.takeSent(), IsEmpty());
    // The ping is logged before the message is turned away, hence two lines.
    EXPECT_THAT(log.texts(),
                ElementsAre("sending PING", "Sending message when protocol is not started"));

    session.start();
    EXPECT_THAT(session.takeSent(), testing::Not(IsEmpty()));
    // A second start introduces nobody again.
    session.start();
    EXPECT_THAT(session.takeSent(), IsEmpty());
}

TEST_F(ThinProtocolTest, packsLargeMessagesInOneStream) {
    // The limit lies between these two: a payload of 100 bytes goes as it is, one of 101 is
    // packed.
    const std::string small(100, 'x'), large(101, 'x');
    m_session.sendMessage(thinChatSimple, small);
    EXPECT_EQ(m_session.takeSent(), "\x02\x1E\x64" + small);
    // A reset stays unpacked at any size, as the peer must be able to read it when the stream is
    // broken.
    m_session.sendMessage(thinCompressReset, large);
    EXPECT_EQ(m_session.takeSent(), "\x03\x81\x04\x65" + large);

    Peer peer;
    m_session.sendMessage(thinChatSimple, large);
    const std::string first = m_session.takeSent();
    // 03 is thinCompressStream. 68 announces 104 bytes, the 101 of the payload and 3 of the inner
    // header, and 78 9C opens a zlib stream.
    EXPECT_THAT(spacedHex(first), testing::MatchesRegex("02 03 .. 68 .. 78 9C .*"));
    EXPECT_THAT(peer.read(first), ElementsAre(large));

    // Repeats what the first one said, so it is shorter, and can't be read without it.
    m_session.sendMessage(thinChatSimple, large + "!");
    const std::string second = m_session.takeSent();
    EXPECT_LT(second.size(), first.size());
    EXPECT_THAT(peer.read(second), ElementsAre(large + "!"));

    // The peer wouldn't unpack it.
    m_session.sendMessage(thinChatSimple, std::string(5 << 20, 'x'));
    // Sent plain after a header of 6 bytes: one for its length, one for the type and four for the
    // size, as 5 MiB needs more than the 21 bits of three. `peer` doesn't get to see it, which
    // leaves no gap because it never entered the stream.
    EXPECT_EQ(m_session.takeSent().size(), 6 + (5 << 20));

    const std::string huge = std::string(300'000, 'y') + std::string(70'000, 'z');
    m_session.sendMessage(thinChatSimple, huge);
    // Affects only later messages: the huge one has been packed already, and both arrive in order.
    m_session.setCompressionEnabled(false);
    m_session.sendMessage(thinChatSimple, large);
    EXPECT_THAT(peer.read(m_session.takeSent()), ElementsAre(huge, large));
}

TEST_F(ThinProtocolTest, beginsBothStreamsAnewWhenThePeerDoes) {
    const std::string text(200, 'x');
    m_session.sendMessage(thinChatSimple, text);
    // Thrown away, so the new Peer below can read the next message only if that one begins a
    // stream.
    m_session.takeSent();

    // 1 says that the peer goes on with compression, 0 further down that it wants none.
    m_session.receive(thinCompressReset, "\1");
    m_session.sendMessage(thinChatSimple, text);
    Peer peer;
    EXPECT_THAT(peer.read(m_session.takeSent()), ElementsAre(text));

    m_session.receive(thinCompressReset, std::string(1, '\0'));
    m_session.sendMessage(thinChatSimple, text);
    // Plain again although it is large: 81 48 is the size, 128 + 72 = 200.
    EXPECT_THAT(m_session.takeSent(), StartsWith("\x03\x1E\x81\x48x"));
    const tavlo::Capture log(tavlo::Category::NONE);
    // Without a codec nothing can be unpacked either.
    receivePacked("\x02\x1D", 2);
    EXPECT_THAT(log.texts(), ElementsAre("thinCompressStream no codec failure"));
}

// Packs by turning the text round, which is easy to recognise in the bytes sent and undoes itself,
// so unpacking is the same step. Each text stands alone, so each one may begin a stream.
class ReversingSession : public TestSession {
    struct Codec : nspw::StreamCodec {
        std::optional<std::string> compress(std::string_view text) override {
            return std::string(text.rbegin(), text.rend());
        }
        std::optional<std::string> decompress(std::string_view packed, size_t) override {
            return compress(packed);
        }
        bool isBeginning(std::string_view) const override { return true; }
    };
    std::unique_ptr<nspw::StreamCodec> makeCodec() const override {
        return std::make_unique<Codec>();
    }
};

TEST(ThinProtocol, packsWithTheCodecOfItsSession) {
    ReversingSession session;
    session.setCompressionEnabled(true);
    session.startSilently();
    // The payload begins with "ab", so its turned end reads "xxba".
    session.sendMessage(thinControlPing, "ab" + std::string(100, 'x'));
    const std::string sent = session.takeSent();
    EXPECT_THAT(sent, testing::HasSubstr("xxba"));
    ThinProtocolMessage message;
    std::string_view rest = sent;
    ASSERT_EQ(deframe(rest, message), Deframed::Complete);
    // The session gets its own ping back. To answer, it must unpack it with the same codec, and
    // the pong repeats the payload and so is large enough to be packed as well.
    session.processMessage(message);
    EXPECT_THAT(session.takeSent(), testing::HasSubstr("xxba")) << "the answer";
}

TEST_F(ThinProtocolTest, dropsWhatItCantUnpack) {
    // A new Capture for each call, so that each case sees only its own lines.
    const auto logOf = [this](std::string_view frame, uint32_t size) {
        const tavlo::Capture log(tavlo::Category::NONE);
        receivePacked(frame, size);
        return log.texts();
    };
    const std::string ping("\x02\x0B\x00", 3);
    EXPECT_THAT(logOf(ping, 3), ElementsAre("received PING"));
    // A packed message has to hold exactly one frame: two of them, half a one, and one that is
    // itself packed are all refused.
    EXPECT_THAT(logOf(ping + ping, 6),
                ElementsAre("thinCompressStream deserialization failure 11[thinControlPing]"));
    EXPECT_THAT(logOf(ping.substr(0, 2), 2),
                ElementsAre("thinCompressStream deserialization failure 0[thinFAST]"));
    EXPECT_THAT(logOf({"\x02\x03\x00", 3}, 3),
                ElementsAre("thinCompressStream deserialization failure 3[thinCompressStream]"));
    // Just the answer to the first ping, and no reset: the other three could be unpacked, only
    // their content was wrong, so the stream is still in step.
    EXPECT_EQ(m_session.takeSentHex(), "02 0C 00");
}

// The peer's next message refers to the one that couldn't be unpacked, so both begin anew.
TEST_F(ThinProtocolTest, startsAgainAfterALostMessage) {
    const std::string ping("\x02\x0B\x00", 3);
    // The first two fail while the size and the packed bytes are read, the others while they are
    // unpacked. "\3\3x" announces three packed bytes and has one.
    const struct {
        const char* name;
        std::function<void()> receive;
        const char* line;
    } cases[] = {
        {"announces 5 MiB", [&] { receivePacked(ping, 0x500000); }, "read"},
        {"is cut off", [&] { m_session.receive(thinCompressStream, "\3\3x"); }, "read"},
        {"hides 5 MiB", [&] { receivePacked(std::string(0x500000, 'x'), 1); }, "decompression"},
        {"is damaged", [&] { m_session.receive(thinCompressStream, "\3\3\xFF\xFF\xFF"); },
         "decompression"},
        {"is empty", [&] { m_session.receive(thinCompressStream, {"\3\0", 2}); }, "decompression"},
    };
    // All cases go through the same session, so each also needs the recovery from the one before.
    for (const auto& [name, receive, line] : cases) {
        const tavlo::Capture log(tavlo::Category::NONE, tavlo::Level::WARNING);
        receive();
        // The session asks for the reset itself: 81 04 is thinCompressReset, and the last 01 says
        // that compression goes on.
        EXPECT_EQ(m_session.takeSentHex(), "03 81 04 01 01") << name;
        EXPECT_EQ(log.texts().back(), "thinCompressStream " + std::string(line) + " failure");

        // The peer obeys with a new stream. Its old one would be refused until then, and the
        // answered ping shows that the session is in step again.
        m_codec = std::make_unique<nspw::StreamZlib>();
        receivePacked(ping, 3);
        EXPECT_EQ(m_session.takeSentHex(), "02 0C 00") << name;
    }
}

// Both talk all the time, so there is always something on its way when one begins anew.
TEST(ThinProtocol, needsOneResetForALostMessage) {
    const tavlo::Capture log(tavlo::Category::NONE, tavlo::Level::WARNING);
    TestSession ends[2];
    std::string underway[2], received;
    signals::has_slots slots;
    for (TestSession& end : ends) {
        end.setCompressionEnabled(true);
        end.start();
        end.messageReceived.connect(&slots, [&](const ThinProtocolMessage& message) {
            // The last letter of a payload tells its round, so four equal letters mean that
            // nothing of the round was lost.
            received += message.payload.back();
        });
    }
    for (char round = 'a'; round <= 'z'; ++round) {
        for (int i = 0; i < 2; ++i) {
            for (const char letter : {'x', 'y'})
                ends[i].sendMessage(thinChatSimple, std::string(200, letter) + round);
            std::string_view bytes = underway[i];
            ThinProtocolMessage message;
            while (deframe(bytes, message) == Deframed::Complete)
                ends[1 - i].processMessage(message);
        }
        if (round == 'm')
            ends[0].receive(thinCompressStream, "\3\3x");
        // Collected only after both ends have read, so that a reset travels behind the messages
        // sent before it.
        for (int i = 0; i < 2; ++i)
            underway[i] = ends[i].takeSent();
    }
    // Two were on their way.
    EXPECT_THAT(received, testing::HasSubstr("kkkkllllmmnnnn"));
    // Round z is sent but never delivered, so y is the last to arrive.
    EXPECT_THAT(received, testing::EndsWith("xxxxyyyy"));
    EXPECT_THAT(log.texts(), ElementsAre("Malformed protocol message: readBytes",
                                         "thinCompressStream read failure",
                                         "thinCompressStream from before the reset",
                                         "thinCompressStream from before the reset"));
}

TEST_F(ThinProtocolTest, measuresTheWayToThePeer) {
    std::vector<int64_t> latencies;
    m_session.pongReceived.connect(&m_slots, [&](int64_t ms) { latencies.push_back(ms); });

    // The payload has to be eight bytes long; seven and nine are ignored.
    m_session.receive(thinControlPong, "1234567");
    m_session.receive(thinControlPong, "123456789");
    EXPECT_THAT(latencies, IsEmpty());

    // The time is 200 ms old, there and back, and the way to the peer is half of that: at least
    // 100. The upper bound only leaves room for a slow machine.
    m_session.receive(thinControlPong, asPayload(clocks::wallMilliseconds() - 200));
    ASSERT_EQ(latencies.size(), 1u);
    EXPECT_GE(latencies[0], 100);
    EXPECT_LT(latencies[0], 60'000);

    // Times out of all reason are reported, too. Now minus the smallest number is too large for 64
    // bits and wraps round to a negative one.
    m_session.receive(thinControlPong, asPayload(std::numeric_limits<int64_t>::min()));
    m_session.receive(thinControlPong, asPayload(std::numeric_limits<int64_t>::max()));
    ASSERT_EQ(latencies.size(), 3u);
    EXPECT_LT(latencies[1], 0);  // as the 64 bits have it
}

TEST_F(ThinProtocolTest, knowsWhatThePeerAbbreviates) {
    std::vector<std::string> received;
    m_session.channelDataReceived.connect(
        &m_slots, [&](const std::string& name, uint8_t flag, const std::string& data) {
            received.push_back(name + " " + std::to_string(flag) + " " + data);
        });
    EXPECT_TRUE(m_session.receive(thinControlSetAtom, fromSpacedHex("FF 03 41 42 43")));
    // Announces nine bytes and has one, so index 255, the last there is, keeps its ABC.
    EXPECT_TRUE(m_session.receive(thinControlSetAtom, fromSpacedHex("FF 09 41")));
    EXPECT_EQ(m_session.atomString(255), "ABC");

    EXPECT_TRUE(m_session.receive(thinChannelData, fromSpacedHex("FF 02 01 58")));
    // With the flag 0 nothing is delivered, nor when the data is missing, yet both count as
    // handled.
    EXPECT_TRUE(m_session.receive(thinChannelData, fromSpacedHex("FF 00 01 58")));
    EXPECT_TRUE(m_session.receive(thinChannelData, fromSpacedHex("FF 02")));
    EXPECT_THAT(received, ElementsAre("ABC 2 X"));
}

TEST_F(ThinProtocolTest, hearsThatThePeerQuits) {
    EXPECT_EQ(m_session.quitDeadline(), 0);
    const int64_t now = clocks::monotonicSeconds();
    // 87 68 is 7 * 128 + 104 = 1000. The deadline lies well before that, between 300 and 600
    // seconds from now.
    m_session.receive(thinControlQuitPending, fromSpacedHex("87 68"));  // 1000 s
    EXPECT_GE(m_session.quitDeadline(), now + 300);
    EXPECT_LT(m_session.quitDeadline(), now + 600);

    std::vector<std::string> reasons;
    m_session.quitReceived.connect(&m_slots, [&](const std::string& reason) {
        reasons.push_back(reason);
        if (reason == "AB")
            throw std::runtime_error("stop");
    });
    const tavlo::Capture log(tavlo::Category::NONE);
    // A missing reason is passed on as an empty one. A slot that throws is caught and logged, and
    // the message still counts as handled.
    EXPECT_TRUE(m_session.receive(thinControlQuit, ""));
    EXPECT_TRUE(m_session.receive(thinControlQuit, "\2AB"));
    EXPECT_THAT(reasons, ElementsAre("", "AB"));
    EXPECT_THAT(log.texts(), ElementsAre("Caught exception while quitting"));
}

TEST_F(ThinProtocolTest, translatesAsThePeerSays) {
    // 0F is the length of the text, 15 bytes.
    m_session.receive(thinControlSetTranslations, "\x0Fyes=oui;no=non;");
    EXPECT_EQ(thinTranslate("yes"), "oui");
    EXPECT_EQ(thinTranslate("maybe"), "maybe");
    // An empty payload holds no text at all, so the old translations stay. A text of length 0, as
    // below, is valid and takes them back.
    m_session.receive(thinControlSetTranslations, "");
    EXPECT_EQ(thinTranslate("no"), "non");
    m_session.receive(thinControlSetTranslations, std::string(1, '\0'));
    EXPECT_EQ(thinTranslate("yes"), "yes");
}

}  // namespace
