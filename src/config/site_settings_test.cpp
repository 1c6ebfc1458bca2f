/*
 * Tests the way of site settings from the signing tool through a file into the table, and the
 * table by itself. The fixture has the real tool make keys and write "server.lic", which
 * loadSiteSettings() then reads with the public key of that run. Other tests alter the file to see
 * it refused, or let TestSite write one that the key of the build accepts. The table belongs to
 * the process, so the fixture's TestSite empties it after a test.
 */
#include "config/site_settings.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

#include "config/testing.h"
#include "host/process.h"
#include "host/testing.h"
#include "platform/base64.h"
#include "text/escaped_text.h"

using testing::HasSubstr;

namespace {

// Has new keys made for each test. m_machine is declared before m_file, whose path is built from
// it.
class SiteFile : public testing::Test {
protected:
    SiteFile() { vorlaSign({"keys", m_machine.path() + "keys"}); }

    // False both when the tool can't be started and when it ends with an error.
    static bool vorlaSign(std::vector<std::string> arguments) {
        arguments.insert(arguments.begin(), host::sourceFile("tools/vorla-sign"));
        const auto done = host::run(arguments);
        return done && done->exitCode == 0;
    }
    // Whether the tool writes such settings. The last of a name counts.
    bool sign(const std::string& privateKey, const std::vector<std::string>& more = {}) const {
        // A valid set to begin with. `more` goes behind it, so a test can replace one setting and
        // leave the others good.
        std::vector<std::string> arguments = {"site",
                                              m_machine.path() + "keys/" + privateKey,
                                              m_file,
                                              "COMPANY=acme",
                                              "PRODUCT=tolvane",
                                              "HOSTS=a.example:443/b.example:443",
                                              "WWWHOST=a.example",
                                              "ACCEPT_CODE_SIGNING_CERT_SUBJECTS=/O=Acme;"};
        arguments.insert(arguments.end(), more.begin(), more.end());
        return vorlaSign(arguments);
    }
    // The bytes in a PEM file.
    std::string key(const std::string& name) const {
        const std::string text = host::contentOf(m_machine.path() + "keys/" + name);
        // The Base64 text lies between the end of the BEGIN line and the END line.
        const size_t start = text.find('\n');
        return base64Decode(text.substr(start, text.find("-----END") - start));
    }
    // Writes `content` as the file, loads it and returns the message of the failure, or an empty
    // string when it loads. Without a key it takes the one that belongs to site.key.
    std::string failure(const std::string& content, const std::string& publicKey = {}) const {
        std::ofstream(m_file) << content;
        return host::failureOf(
            [&] { loadSiteSettings(m_file, publicKey.empty() ? key("site.pem") : publicKey); });
    }

    host::TestHost m_machine;
    TestSite m_site;
    const std::string m_file = m_machine.path() + "server.lic";
};

TEST_F(SiteFile, fillsTheTable) {
    ASSERT_TRUE(sign("site.key", {"NOTE=Acme; \\ Söhne", "--authorities",
                                  m_machine.path() + "keys/publisher.pem"}));
    // Set beforehand to show that a load replaces the whole table and doesn't merge into it.
    m_site.set("OLD", "1");
    signals::has_slots receiver;
    std::map<std::string, std::string> emitted;
    siteSettingsLoaded().connect(&receiver, [&](const auto& settings) { emitted = settings; });

    loadSiteSettings(m_file, key("site.pem"));
    EXPECT_EQ(getSiteSetting("NOTE"), "Acme; \\ Söhne");
    EXPECT_EQ(getSiteSetting("HOSTS"), "a.example:443/b.example:443");
    // The tool stores the authorities under CACERT as the bytes inside the PEM file, in an escaped
    // list.
    EXPECT_EQ(escapedTextToVector(getSiteSetting("CACERT")), std::vector{key("publisher.pem")});
    EXPECT_EQ(getSiteSetting("OLD", "gone"), "gone");
    // The five settings of sign(), NOTE and CACERT.
    EXPECT_EQ(emitted.size(), 7u);
}

TEST_F(SiteFile, isNotWrittenWithWhatNoAgentCanUse) {
    // Each setting replaces a good one or adds to them, so the refusal can only be due to it.
    for (const char* setting :
         {"COMPANY=Müller & Söhne", "COMPANY=Acme, Inc.", "COMPANY=", "PRODUCT=client",
          "HOSTS=a.example", "HOSTS=a.example:0", "HOSTS=a.example:443, b.example:443",
          "HOSTS=a.example:443/ b.example:443", "WWWHOST=https://a.example",
          "ACCEPT_CODE_SIGNING_CERT_SUBJECTS=O=Acme",
          "ACCEPT_CODE_SIGNING_CERT_SUBJECTS=/O=Acme, Inc.",
          "ACCEPT_CODE_SIGNING_CERT_SUBJECTS=/O=Acme A/S", "IPv6=1"})
        EXPECT_FALSE(sign("site.key", {setting})) << setting;
    EXPECT_FALSE(sign("site.key", {"--authorities", m_machine.path() + "keys/site.pem"}));
    // Checked before the first successful call, which creates the file: a refusal must leave
    // nothing behind.
    EXPECT_FALSE(std::filesystem::exists(m_file));
    // The near neighbours of refused settings pass: with "|" as the separator a name may contain
    // "/", IPV6 is in upper case, and an IPv6 address stands in brackets.
    EXPECT_TRUE(sign("site.key", {"ACCEPT_CODE_SIGNING_CERT_SUBJECTS=|O=Acme A/S", "IPV6=1",
                                  "HOSTS=[fe80::1]:443"}));

    const std::string keys = m_machine.path() + "new keys";
    for (const char* name : {"Acme, Inc.", "a=b", "Müller", " Acme"})
        EXPECT_FALSE(vorlaSign({"keys", keys, "--publisher", name})) << name;
}

TEST_F(SiteFile, isRefusedUnlessTheKeysOwnerWroteIt) {
    // The tool signs with whatever key it is given. It is for the reader to refuse this file,
    // whose signature is good but comes from the wrong key.
    ASSERT_TRUE(sign("publisher.key"));
    const std::string foreign = host::contentOf(m_file);
    ASSERT_TRUE(sign("site.key"));
    const std::string content = host::contentOf(m_file);
    // Where the settings start, behind the line with the signature.
    const size_t text = content.find('\n') + 1;

    EXPECT_THAT(failure(foreign), HasSubstr("signed with another key"));
    EXPECT_THAT(failure(content, siteSettingsKey()), HasSubstr("signed with another key"));
    // In turn: no signature, an empty first line, a signature without the line end and settings,
    // and an empty file.
    for (const std::string& unsignedText : {content.substr(text), "\n" + content.substr(text),
                                            content.substr(0, text - 1), std::string()})
        EXPECT_THAT(failure(unsignedText), HasSubstr("aren't signed")) << unsignedText;
    // Flips the lowest bit of one byte at a time, to show that the signature covers the text from
    // its first byte to its last.
    for (size_t i = text; i < content.size(); ++i) {
        std::string changed = content;
        changed[i] ^= 1;
        EXPECT_THAT(failure(changed), HasSubstr("have been changed")) << i;
    }
    EXPECT_THAT(failure(content + ";QA=1"), HasSubstr("have been changed"));
    // None of the failures above has put anything into the table. The untouched content then loads
    // with the same helper, so it was the changes that were refused.
    EXPECT_EQ(getSiteSetting("COMPANY"), "");
    EXPECT_EQ(failure(content), "");
    EXPECT_EQ(getSiteSetting("COMPANY"), "acme");

    EXPECT_THROW(loadSiteSettings(m_machine.path() + "missing"), std::runtime_error);
}

TEST_F(SiteFile, ofATestIsAcceptedByThisBuild) {
    m_site.set("COMPANY", "Acme; \\ Söhne");
    // Bytes that the file format could trip over: a zero, the line end that also closes the
    // signature, and the separator. The length is given because the literal would otherwise end at
    // the zero.
    m_site.trust({std::string("\0\n;\xff", 4)});
    const std::string file = m_site.install(m_machine.path());
    // Empties the table, so that what is found afterwards comes from the file.
    clearSiteSettings();
    // Without a key argument, so siteSettingsKey() has to match the key that install() signed
    // with.
    loadSiteSettings(file);
    EXPECT_EQ(getSiteSetting("COMPANY"), "Acme; \\ Söhne");
    EXPECT_EQ(escapedTextToVector(getSiteSetting("CACERT")),
              std::vector{std::string("\0\n;\xff", 4)});
}

TEST(SiteSettings, areATableWithDefaults) {
    TestSite site{{"COMPANY", ""}};
    EXPECT_EQ(getSiteSetting("PRODUCT", "none"), "none");
    EXPECT_EQ(getSiteSetting("COMPANY", "none"), "") << "an empty setting is one";
    site.set("PRODUCT", "a");
    site.set("PRODUCT", "b");
    EXPECT_EQ(getSiteSetting("PRODUCT", "none"), "b");
}

}  // namespace
