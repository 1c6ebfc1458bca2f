/*
 * Plays the peer of a ThinProtocolClient and compares what the client sends with the expected
 * bytes. Messages go in through receive(), and takeSent() and takeSentHex() give what has been
 * sent since they were last asked, so their order within a test matters. The fixture starts the
 * session first and notes each environment change as a line of text. Most payloads are written in
 * hex, where a string is preceded by its length.
 */
#include "thin/protocol_client.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "log/config.h"
#include "thin/testing.h"

using testing::ElementsAre;

namespace {

class ThinProtocolClientTest : public testing::Test {
protected:
    ThinProtocolClientTest() {
        m_session.startSilently();
        // Ids are noted in decimal: a change of 0x3D in scope s becomes "s: 61".
        m_session.environmentChanged.connect(
            &m_slots, [this](const std::vector<ThinEnvironment>& ids, const std::string& scope) {
                std::string change = scope + ":";
                for (const ThinEnvironment id : ids)
                    change += " " + std::to_string(id);
                m_changes.push_back(change);
            });
    }
    void receiveEnvironment(const char* hex) {
        // Holds for damaged payloads as well: they are dropped, but count as handled.
        EXPECT_TRUE(m_session.receive(thinControlSetEnvironment, fromSpacedHex(hex)));
    }

    TestSession m_session;
    std::vector<std::string> m_changes;
    signals::has_slots m_slots;
};

TEST_F(ThinProtocolClientTest, sendsNotedValuesTogether) {
    m_session.sendEnvironmentValue(ENV_OS_TYPE, "x", false);
    m_session.sendEnvironmentValue(ENV_CLIENT_VERSION, "1", false);
    m_session.sendEnvironmentValue(ENV_OS_TYPE, "y", false);
    m_session.sendEnvironmentValue(ENV_OS_TYPE, "z", false, "s");
    EXPECT_EQ(m_session.takeSent(), "");

    m_session.sendEnvironmentEnd();
    // Three values, as the end itself adds id 00 with an empty one. Then come 01 with "1" and 3D
    // with "y", which has replaced "x". They are sorted by id, not by the order of the calls, and
    // the last 00 is the unnamed scope.
    EXPECT_EQ(m_session.takeSentHex(), "03 81 0E 0A 03 00 00 01 01 31 3D 01 79 00");
    m_session.sendEnvironmentEnd("s");
    EXPECT_EQ(m_session.takeSentHex(), "03 81 0E 08 02 00 00 3D 01 7A 01 73");
    // What has been sent once doesn't keep the same from being sent again.
    m_session.sendEnvironmentValue(ENV_OS_TYPE, "y", true);
    EXPECT_EQ(m_session.takeSentHex(), "03 81 0E 05 01 3D 01 79 00");
}

TEST_F(ThinProtocolClientTest, doesntTellThePeerWhatItKnows) {
    receiveEnvironment("01 3D 01 79 00");
    m_session.sendEnvironmentValue(ENV_OS_TYPE, "y", true);
    EXPECT_EQ(m_session.takeSent(), "");
    // Going back to the known y removes the noted z, so nothing is left to send, even with `end`.
    m_session.sendEnvironmentValue(ENV_OS_TYPE, "z", false);
    m_session.sendEnvironmentValue(ENV_OS_TYPE, "y", true);
    EXPECT_EQ(m_session.takeSent(), "");
    // The peer has said nothing about scope s, so there the same value does go out.
    m_session.sendEnvironmentValue(ENV_OS_TYPE, "y", true, "s");
    EXPECT_EQ(m_session.takeSentHex(), "03 81 0E 06 01 3D 01 79 01 73");
}

TEST_F(ThinProtocolClientTest, keepsWhatThePeerSends) {
    int updates = 0;
    m_session.environmentUpdated.connect(&m_slots, [&] { ++updates; });

    // 3D comes twice: the later value, c, stays. It is reported once and before 3E, as the ids are
    // sorted.
    receiveEnvironment("03 3E 01 62 3D 01 61 3D 01 63 01 73");
    receiveEnvironment("02 3E 01 62 3D 01 63 01 73");  // nothing new
    receiveEnvironment("02 3E 01 62 3D 01 64 01 73");
    receiveEnvironment("01 3D 01 61");  // without a scope
    receiveEnvironment("00 01 73");
    receiveEnvironment("02 3E 01 62 3D 09 63 01 73");  // cut off
    receiveEnvironment("8F FF FF FF 7F 3D 01 7A");     // pretends to hold four thousand millions
    EXPECT_THAT(m_changes, ElementsAre("s: 61 62", "s: 61", ": 61", "s:"));
    // One for each entry of m_changes; the repeated and the two damaged messages give none.
    EXPECT_EQ(updates, 4);

    // It has forgotten those of one scope only.
    m_session.sendEnvironmentValue(ENV_OS_TYPE, "d", true, "s");
    EXPECT_EQ(m_session.takeSentHex(), "03 81 0E 06 01 3D 01 64 01 73");
    m_session.sendEnvironmentValue(ENV_OS_TYPE, "a", true);
    EXPECT_EQ(m_session.takeSent(), "");
}

TEST_F(ThinProtocolClientTest, answersWhatThePeerAsksFor) {
    m_session.environmentValueNeeded.connect(&m_slots, [](ThinEnvironment id, std::string& value) {
        value = id == ENV_OS_NAME ? "os" : "";
    });
    // The slot's value goes back at once as an ordinary environment message. A request without an
    // id gets none.
    m_session.receive(thinControlNeedEnvironment, "\x3F");
    EXPECT_EQ(m_session.takeSentHex(), "03 81 0E 06 01 3F 02 6F 73 00");
    m_session.receive(thinControlNeedEnvironment, "");
    EXPECT_EQ(m_session.takeSent(), "");
}

TEST_F(ThinProtocolClientTest, showsNoKeysInTheLog) {
    const tavlo::Capture log(tavlo::Category::THIN);
    m_session.sendEnvironmentValue(ENV_CALLBACK_KEY, "SECRET", false);
    // Values are logged when they are sent, so in the order of their ids: 3F before 5B, though the
    // key was noted first.
    m_session.sendEnvironmentValue(ENV_OS_NAME, "os", true);
    receiveEnvironment("02 5B 03 4B 45 59 3F 02 6F 73");
    EXPECT_THAT(log.texts(),
                ElementsAre("Sending environment value ENV_OS_NAME change to [os]",
                            "Sending environment value ENV_CALLBACK_KEY change to [******]",
                            "Received Environment value ENV_OS_NAME change to [os]",
                            "Received Environment value ENV_CALLBACK_KEY change to [******]"));
}

TEST_F(ThinProtocolClientTest, refusesRequestsThatNobodyHandles) {
    const tavlo::Capture log(tavlo::Category::NONE);
    // Without a request number there is nothing to answer, and nothing is logged either.
    EXPECT_FALSE(m_session.receive(0x1234, "", 0));
    EXPECT_EQ(m_session.takeSent(), "");
    EXPECT_FALSE(m_session.receive(0x1234, "", 5));
    // 05 repeats the request number, and 28 is the code, 40.
    EXPECT_EQ(m_session.takeSentHex(), "04 02 01 05 01 28");
    EXPECT_THAT(log.texts(), ElementsAre("Unhandled Protocol Message: 4660[unknown]"));

    // An answer isn't answered: the peer may do the same.
    EXPECT_FALSE(m_session.receive(thinResponse, "", 5));
    EXPECT_EQ(m_session.takeSent(), "");

    m_session.messageReceived.connect(
        &m_slots, [](const ThinProtocolMessage&, bool* handled) { *handled = true; });
    EXPECT_TRUE(m_session.receive(0x1234, "", 5));
    EXPECT_EQ(m_session.takeSent(), "");
}

TEST_F(ThinProtocolClientTest, deliversWhatOnlyAClientGets) {
    std::vector<std::string> calls;
    m_session.clipboardGetRequested.connect(
        &m_slots, [&](const std::string& format) { calls.push_back("get " + format); });
    m_session.clipboardSetRequested.connect(
        &m_slots, [&](const std::string& format, const std::string& data) {
            calls.push_back("set " + format + " " + data);
        });
    m_session.resourceResponseReceived.connect(
        &m_slots, [&](const std::string& name, uint32_t code, bool flag, const std::string& data) {
            calls.push_back(name + " " + std::to_string(code) + (flag ? " yes " : " no ") + data);
        });
    // A resource is named by its atom, so 07 has to stand for A before the response comes.
    m_session.receive(thinControlSetAtom, fromSpacedHex("07 01 41"));
    // Each type comes once whole and once cut off. All carry request number 5, so that a refusal
    // would show up in takeSent().
    for (const auto& [type, hex] : {std::pair(thinClipboardGetContents, "01 66"),
                                    std::pair(thinClipboardGetContents, "02 66"),
                                    std::pair(thinClipboardSetContents, "01 66 01 64"),
                                    std::pair(thinClipboardSetContents, "01 66"),
                                    std::pair(thinServerResourceResponse, "07 82 2C 05 01 64"),
                                    std::pair(thinServerResourceResponse, "07 82 2C 05")})
        EXPECT_TRUE(m_session.receive(type, fromSpacedHex(hex), 5)) << hex;
    EXPECT_THAT(calls, ElementsAre("get f", "set f d", "A 300 yes d"));
    EXPECT_EQ(m_session.takeSent(), "");
}

}  // namespace
