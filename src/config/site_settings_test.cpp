#include "config/site_settings.h"

#include <gmock/gmock.h>

#include <fstream>

#include "config/testing.h"
#include "host/process.h"
#include "host/testing.h"
#include "platform/base64.h"
#include "text/escaped_text.h"

using testing::HasSubstr;

namespace {

class SiteFile : public testing::Test {
protected:
    SiteFile() { vorlaSign({"keys", m_machine.path() + "keys"}); }

    static void vorlaSign(std::vector<std::string> arguments) {
        arguments.insert(arguments.begin(),
                         getenv("VORLA_SOURCE") + std::string("/tools/vorla-sign"));
        const auto done = host::run(arguments);
        ASSERT_TRUE(done && done->exitCode == 0);
    }
    // The bytes in a PEM file.
    std::string key(const std::string& name) const {
        const std::string text = host::contentOf(m_machine.path() + "keys/" + name);
        const size_t start = text.find('\n');
        return base64Decode(text.substr(start, text.find("-----END") - start));
    }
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
    vorlaSign({"site", m_machine.path() + "keys/site.key", m_file, "COMPANY=Acme; \\ Söhne",
               "HOSTS=a.example/b.example", "--authorities",
               m_machine.path() + "keys/publisher.pem"});
    m_site.set("OLD", "1");
    signals::has_slots receiver;
    std::map<std::string, std::string> emitted;
    siteSettingsLoaded().connect(&receiver, [&](const auto& settings) { emitted = settings; });

    loadSiteSettings(m_file, key("site.pem"));
    EXPECT_EQ(getSiteSetting("COMPANY"), "Acme; \\ Söhne");
    EXPECT_EQ(getSiteSetting("HOSTS"), "a.example/b.example");
    EXPECT_EQ(escapedTextToVector(getSiteSetting("CACERT")), std::vector{key("publisher.pem")});
    EXPECT_EQ(getSiteSetting("OLD", "gone"), "gone");
    EXPECT_EQ(emitted.size(), 3u);
}

TEST_F(SiteFile, isRefusedUnlessTheKeysOwnerWroteIt) {
    const std::string keys = m_machine.path() + "keys/";
    vorlaSign({"site", keys + "publisher.key", m_file, "COMPANY=Acme"});
    const std::string foreign = host::contentOf(m_file);
    vorlaSign({"site", keys + "site.key", m_file, "COMPANY=Acme"});
    const std::string content = host::contentOf(m_file);
    const size_t text = content.find('\n') + 1;

    EXPECT_THAT(failure(foreign), HasSubstr("signed with another key"));
    EXPECT_THAT(failure(content, siteSettingsKey()), HasSubstr("signed with another key"));
    for (const std::string& unsignedText : {content.substr(text), "\n" + content.substr(text),
                                            content.substr(0, text - 1), std::string()})
        EXPECT_THAT(failure(unsignedText), HasSubstr("aren't signed")) << unsignedText;
    for (size_t i = text; i < content.size(); ++i) {
        std::string changed = content;
        changed[i] ^= 1;
        EXPECT_THAT(failure(changed), HasSubstr("have been changed")) << i;
    }
    EXPECT_THAT(failure(content + ";QA=1"), HasSubstr("have been changed"));
    EXPECT_EQ(getSiteSetting("COMPANY"), "");
    EXPECT_EQ(failure(content), "");
    EXPECT_EQ(getSiteSetting("COMPANY"), "Acme");

    EXPECT_THROW(loadSiteSettings(m_machine.path() + "missing"), std::runtime_error);
}

TEST_F(SiteFile, ofATestIsAcceptedByThisBuild) {
    m_site.set("COMPANY", "Acme; \\ Söhne");
    m_site.trust({std::string("\0\n;\xff", 4)});
    const std::string file = m_site.install(m_machine.path());
    clearSiteSettings();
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
