/*
 * Checks the messages that client classes build from typed fields, and the events they raise from
 * received ones. The fixture ties four clients to one TestSession: what they send is taken from
 * the session as bytes, and what arrives through it comes out as signals. A log capture beside
 * them shows how each field is printed, and that keys and tokens are masked. Messages that can't
 * be written or read in full must leave neither bytes nor calls behind.
 */
#include "thin/message_group.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "log/config.h"
#include "thin/account_client.h"
#include "thin/ephemeral_certificate_client.h"
#include "thin/harlen_client.h"
#include "thin/testing.h"
#include "thin/versioning_client.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

class ThinMessages : public testing::Test {
protected:
    ThinMessages() {
        // The session starts before the capture exists, so what the start logs stays out of
        // texts(), which several tests compare as a whole.
        m_session.startSilently();
        m_log.emplace(tavlo::Category::THIN);
    }

    // The header is left away.
    std::string takePayload() {
        // Needs a name of its own, since rest is only a view into it. The check for an empty rest
        // below proves that exactly one message was sent.
        const std::string bytes = m_session.takeSent();
        std::string_view rest = bytes;
        ThinProtocolMessage message;
        EXPECT_EQ(deframe(rest, message), Deframed::Complete);
        EXPECT_EQ(rest, "");
        return spacedHex(message.payload);
    }

    // Stands before the clients because they are built with it. Members are destroyed in reverse
    // order, so it also outlives them.
    TestSession m_session;
    ThinAccountClient m_account{m_session};
    ThinEphemeralCertificateClient m_certificate{m_session};
    ThinHarlenClient m_harlen{m_session};
    ThinVersioningClient m_versioning{m_session};
    signals::has_slots m_slots;
    std::optional<tavlo::Capture> m_log;
};

TEST_F(ThinMessages, writeEachKindOfField) {
    // Times go out as variable-length numbers of their low 32 bits: 2^32 + 5 becomes 05, and -1
    // becomes 8F FF FF FF 7F. The log below still shows the whole values.
    m_account.sendDiscoveryAccount("j", "", "S", "c", true, (int64_t(1) << 32) + 5, -1);
    EXPECT_EQ(takePayload(), "01 6A 00 01 53 01 63 01 05 8F FF FF FF 7F");
    // Unlike the times above, this number takes four fixed bytes, the highest first: 12 is 00 00
    // 00 0C.
    m_account.sendDiscoveryResult("j", 12, "");
    EXPECT_EQ(takePayload(), "01 6A 00 00 00 0C 00");
    // The length is given because a plain literal would end at its zero byte. On the wire the
    // length 03 stands in front, so any byte may follow.
    m_certificate.sendGot("i", std::string("\0\xFF\n", 3), "");
    EXPECT_EQ(takePayload(), "01 69 03 00 FF 0A 00");
    m_harlen.sendUnharl("");
    EXPECT_EQ(m_session.takeSentHex(), "05 88 C0 80 69 01 00");
    EXPECT_THAT(
        m_log->texts(),
        ElementsAre("Packed message of type thinAccountDiscoveryAccount with 7 fields:  |1| j |2| "
                    "(empty) |3| S |4| c |5| [bool] 1 |6| [sec_t] 4294967301 |7| [sec_t] -1",
                    "Packed message of type thinAccountDiscoveryResult with 3 fields:  |1| j |2| "
                    "[u32] 12 |3| (empty)",
                    HasSubstr("thinEphemeralCertificateGot"),
                    "Packed message of type thinHarlenUnharl with 1 field:  |1| (empty)"));
}

TEST_F(ThinMessages, canAskForAnAnswer) {
    // Asking changes the header: 01 marks a request, 02 is the payload size, 07 the number of the
    // request, and the message's own type follows last.
    m_harlen.sendUnharl.ask(7, "x");
    EXPECT_EQ(m_session.takeSentHex(), "07 01 02 07 88 C0 80 69 01 78");
    uint32_t answered = 0;
    m_session.messageReceived.connect(
        &m_slots, [&](const ThinProtocolMessage& message, bool* handled) {
            *handled = true;
            // The flags of a response carry the number of the request it answers, here the 7 from
            // above.
            answered = message.type == thinResponse ? message.flags : 0;
        });
    m_session.processMessage({.type = thinResponse, .flags = 7, .extra = 1, .payload = "x"});
    EXPECT_EQ(answered, 7u);
}

TEST_F(ThinMessages, loginShowsNoSecretInTheLog) {
    m_harlen.sendAuthenticate("KEY", "pc", "", "1;2;3;", "TOKEN", "", "winNT-64",
                              {{"id", "\xC3\xA9"}});
    // The zero lengths of empty fields are added as strings, since a literal would end there. "\6"
    // stands apart from "1;2;3;" because "\61" would be read as a single octal escape.
    EXPECT_EQ(takePayload(),
              spacedHex("\3KEY\2pc" + std::string(1, '\0') + "\6" + "1;2;3;\5TOKEN" +
                        std::string(1, '\0') + "\x08winNT-64\x0B{\"id\":\"\xC3\xA9\"}"));
    EXPECT_THAT(m_log->texts(),
                ElementsAre("Packed message of type thinHarlenAuthenticate with 8 fields:  |1| "
                            "****** |2| pc |3| (empty) |4| 1;2;3; |5| ****** |6| (empty) |7| "
                            "winNT-64 |8| {\"id\":\"\xC3\xA9\"}"));

    // A lone FF is not valid UTF-8, so the JSON field throws. The exception reaches the caller
    // before anything is sent.
    EXPECT_THROW(m_harlen.sendAuthenticate("", "", "", "", "", "", "", "\xFF"), std::exception);
    EXPECT_EQ(m_session.takeSent(), "");
}

// A field that says it can't be written.
struct Unwritable : ThinString {
    static bool write(WireProtocolWriter&, const Value&) { return false; }
};

TEST_F(ThinMessages, areNotSentInPart) {
    // The first field can be written and the second can't, so a builder that sent as it went would
    // leave "a" on the wire. The 2 in the log line is the number of fields.
    const ThinProtocolMessageBuilder<thinHarlenUnharl, ThinString, Unwritable> send(m_harlen);
    send("a", "b");
    EXPECT_EQ(m_session.takeSent(), "");
    EXPECT_THAT(m_log->texts(), ElementsAre("Failed to write message of type 17825897 (2)"));
}

TEST_F(ThinMessages, areReadFieldByField) {
    std::vector<std::string> calls;
    m_harlen.eventAuthenticateSuccess.connect(
        &m_slots, [&](const std::string& key, const std::string& token) {
            calls.push_back("success " + key + "," + token);
        });
    m_harlen.eventStartSession.connect(
        &m_slots, [&](const std::string& key, QuietMode mode, const std::string& information) {
            calls.push_back("session " + key + "," + mode.toString() + "," + information);
        });
    m_harlen.eventRequestStatsUpdate.connect(&m_slots, [&] { calls.push_back("stats"); });
    m_versioning.eventBeginUpgrade.connect(&m_slots, [&](const std::string& name, bool reset) {
        calls.push_back("upgrade " + name + (reset ? ",reset" : ""));
    });
    m_account.eventRotate.connect(&m_slots, [&](const std::string& id, const std::string& set) {
        calls.push_back("rotate " + id + "," + set);
    });

    // Some last fields may be missing and then read as empty or false, but the second one of
    // thinAccountRotate may not. A length beyond the end, as in "02 74", fails the whole message.
    // Bytes after the last field are ignored, and an unknown mode such as 07 becomes 0.
    const struct {
        ThinMessageType type;
        const char* payload;
        const char* call;  // none: it can't be read
        const char* line;  // the end of the last one
    } cases[] = {
        {thinHarlenAuthenticateSuccess, "01 6B", "success k,", "2 fields:  |1| ****** |2| (empty)"},
        {thinHarlenAuthenticateSuccess, "01 6B 01 74", "success k,t", "|2| ******"},
        {thinHarlenAuthenticateSuccess, "01 6B 02 74", nullptr,
         "thinHarlenAuthenticateSuccess (2)"},
        {thinHarlenStartSession, "01 6B 02", "session k,2,", "|1| ****** |2| 2 |3| (empty)"},
        {thinHarlenStartSession, "01 6B 07 01 69", "session k,0,i", "|2| 0 |3| ******"},
        {thinHarlenStartSession, "01 6B", nullptr, "thinHarlenStartSession (3)"},
        {thinHarlenRequestStatsUpdate, "FF FF", "stats", " with 0 fields."},
        {thinVersioningBeginUpgrade, "01 6E", "upgrade n", "|1| n |2| [bool] 0"},
        {thinVersioningBeginUpgrade, "01 6E 05", "upgrade n,reset", "|2| [bool] 1"},
        {thinVersioningBeginUpgrade, "", nullptr, "thinVersioningBeginUpgrade (2)"},
        {thinAccountRotate, "01 69", nullptr,
         "Failed to read message of type thinAccountRotate (2)"},
        {thinAccountRotate, "01 69 01 73 FF", "rotate i,s", "with 2 fields:  |1| i |2| s"},
    };
    for (const auto& [type, payload, call, line] : cases) {
        calls.clear();
        // A known type counts as handled even if its payload can't be read. Then only the log
        // tells of it: no event is raised and nothing is sent back.
        EXPECT_TRUE(m_session.receive(type, fromSpacedHex(payload), 5));
        EXPECT_EQ(m_session.takeSent(), "");
        EXPECT_EQ(calls, call ? std::vector<std::string>{call} : std::vector<std::string>())
            << thinMessageTypeName(type) << " " << payload;
        EXPECT_THAT(m_log->texts().back(), testing::EndsWith(line));
    }
    // No client here knows this number, though it is just four above thinHarlenUnharl, so it is
    // reported as not handled.
    EXPECT_FALSE(m_session.receive(0x110006D, ""));
}

TEST_F(ThinMessages, showLongTextsInPart) {
    // The log keeps the first 1024 characters of a text. The b is the 1025th, so "ab" would show
    // up only if the cut came too late.
    m_harlen.sendUnharl(std::string(1024, 'a') + "b");
    EXPECT_TRUE(m_log->contains(std::string(1024, 'a')));
    EXPECT_FALSE(m_log->contains("ab"));
}

}  // namespace
