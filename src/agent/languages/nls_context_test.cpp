#include "agent/languages/nls_context.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <future>
#include <sstream>

#include "config/ini_file_config_db.h"
#include "config/testing.h"
#include "host/clock.h"
#include "log/config.h"
#include "nls/testing.h"
#include "nls/text.h"
#include "nls/translator.h"
#include "peers/appliance.h"
#include "platform/folders.h"
#include "runtime/event_queue.h"
#include "text/escaped_text.h"
#include "text/hex.h"

using namespace std::chrono_literals;
using testing::IsEmpty;

namespace {

std::string packSaying(const std::string& hello) {
    return nls::testing::pack({{"Hello", hello}});
}

class Languages : public testing::Test {
protected:
    Languages() {
        setupAppDataDir(m_machine.path() + "data");
        m_factory.setAllowAutoProxy(false);
    }

    // A web page as servers send it; `length` is for one that breaks off.
    static peers::Appliance::Actions page(const std::string& body, size_t length = 0) {
        const std::string head =
            "HTTP/1.0 200 OK\r\nContent-Length: " + std::to_string(length ? length : body.size()) +
            "\r\n\r\n";
        return {"raw " + toHex(head + body), "close"};
    }
    void offerPack(const std::string& code, const std::string& timestamp, const std::string& pack) {
        m_appliance.on("/get_rdf",
                       page("0 Successful\r\n" + code + "\r\n" + timestamp + "\r\n" + pack));
    }
    void offerLocales(const std::vector<std::string>& codes) {
        std::map<std::string, std::string> list;
        for (const std::string& code : codes)
            list[std::to_string(list.size())] =
                mapToEscapedText({{"locale_code", code.substr(0, code.find('*'))},
                                  {"native_locale_name", "Name of " + code},
                                  {"preferred", code.ends_with('*') ? "1" : "0"}});
        m_appliance.on("/get_locale_list", page("0 Successful\n" + mapToEscapedText(list)));
        m_settings.setValue("build_date", std::to_string(++m_build));  // or it wouldn't ask again
    }
    // Returns when the answer is spoken.
    void askForChoice() {
        std::promise<void> loaded;
        signals::has_slots slots;
        m_nls.eventLoaded.connect(&slots, [&] { loaded.set_value(); });
        m_nls.askForChoice("KEY");
        loaded.get_future().get();
    }
    std::string fileOf(const std::string& code) {
        std::ostringstream text;
        text << std::ifstream(m_nls.lastDownloadedRDFFilename(code)).rdbuf();
        return text.str();
    }

    const host::TestHost m_machine;
    TestSite m_site{{"WWWHOST", "appliance.example"}};
    peers::Appliance m_appliance{m_machine, m_site};
    CINIFileConfigDB m_settings{m_machine.path() + "settings.ini"};
    CFennorConnectionFactory m_factory{m_settings, nullptr, 's'};
    NLSContext m_nls{m_settings, m_factory};
    int m_build = 0;
};

TEST_F(Languages, areFoundForTheSystems) {
    const struct {
        std::vector<std::string> offered;  // "*": preferred
        const char *system, *code;
    } cases[] = {
        {{"en-us", "fr-fr", "de"}, "fr_CA.UTF-8", "fr-fr"},
        {{"en-us", "fr-fr", "de"}, "de_DE@euro", "de"},
        {{"de-de", "de"}, "de_AT", "de-de"},
        {{"fr-fr", "de"}, "ja_JP", "en-us"},
        {{"en-us*", "en-gb"}, "en_GB", "en-gb"},
        {{"de-de*", "en-us", "en-gb*"}, "en_AU", "en-us"},
        {{"en-us", "fr-fr*", "de*"}, "", "fr-fr"},
    };
    for (const auto& [offered, system, code] : cases) {
        offerLocales(offered);
        EXPECT_EQ(m_nls.systemLocaleCode(system).code, code) << system;
    }
    EXPECT_EQ(m_nls.systemLocaleCode("fr_FR").nativeName, "Name of fr-fr*");
}

TEST_F(Languages, areValidatedByTheAppliancesList) {
    EXPECT_EQ(m_nls.localeCode(false), "");
    offerLocales({"fr-fr*", "de-de*", "en-us"});
    EXPECT_EQ(m_nls.localeCode(true), "de-de");
    m_settings.setValue("previouslySelectedLocaleCode", "en-us");
    EXPECT_EQ(m_nls.localeCode(true), "en-us");
    m_settings.setValue("previouslySelectedLocaleCode", "gone");
    EXPECT_EQ(m_nls.localeCode(true), "de-de");
    EXPECT_EQ(m_nls.localeCode(false), "gone");
}

TEST_F(Languages, areAskedForOncePerBuildAndOnRequest) {
    offerLocales({"de-de*"});
    EXPECT_EQ(m_nls.localeCode(true), "de-de");
    EXPECT_EQ(m_appliance.wait("/get_locale_list")["query"]["comp"], "harl");
    m_appliance.on("/get_locale_list", page("1 Failure"));
    EXPECT_EQ(m_nls.localeCode(true), "de-de");

    EXPECT_FALSE(m_nls.handleArgument("--getlocalelists"));
    m_appliance.on("/get_locale_list", page("0 Successful\n0=locale_code\\=it-it\\;preferred\\=1"));
    EXPECT_THROW(m_nls.handleArgument("--getlocalelist"), ev::ExitException);
    EXPECT_EQ(m_nls.localeCode(true), "it-it");

    // Without an answer the old list stays.
    m_appliance.on("/get_locale_list", page("1 Failure"));
    EXPECT_THROW(m_nls.handleArgument("--getlocalelist"), ev::ExitException);
    EXPECT_EQ(m_nls.localeCode(true), "it-it");
}

TEST_F(Languages, nameThingsAsTheApplianceDoes) {
    EXPECT_TRUE(m_nls.loadGlobalRDF("", "KEY", false));
    EXPECT_EQ(TR("#PRODUCT by #COMPANY"), "Remote Support by Example");
}

TEST_F(Languages, areSpokenAsTheirPacksSay) {
    const tavlo::Capture log(tavlo::Category::SOCK_HTTP);
    std::string downloaded;
    signals::has_slots slots;
    m_nls.eventDownloaded.connect(&slots, [&](const std::string& path) { downloaded = path; });
    offerPack("de-de", "T1", packSaying("Hallo"));
    ASSERT_TRUE(m_nls.loadGlobalRDF("", "K3Y", false));
    EXPECT_EQ(TR("Hello"), "Hallo");
    EXPECT_EQ(downloaded, m_nls.lastDownloadedRDFFilename("de-de"));
    EXPECT_EQ(m_appliance.wait("/get_rdf")["query"]["gskey"], "K3Y");
    EXPECT_FALSE(log.contains("K3Y"));
    EXPECT_EQ(m_nls.localeCode(false), "de-de");
    EXPECT_EQ(m_settings.getValue("locale_code"), "de-de");

    // By its code, and what the appliance calls unchanged isn't read.
    offerPack("de-de", "T1", packSaying("Servus"));
    EXPECT_EQ(m_nls.fetchRDF("de-de", "", false), "de-de");
    EXPECT_EQ(m_appliance.wait("/get_rdf")["query"]["locale_code"], "de-de");
    EXPECT_EQ(fileOf("de-de"), packSaying("Hallo"));

    offerPack("de-de", "T2", packSaying("Servus"));
    host::shiftClocks(2min, 2min);
    EXPECT_EQ(m_nls.fetchRDF("de-de", "", false), "de-de");  // too soon to ask again
    EXPECT_EQ(fileOf("de-de"), packSaying("Hallo"));
    host::shiftClocks(1min, 1min);
    ASSERT_TRUE(m_nls.loadGlobalRDF("de-de", "", false));
    EXPECT_EQ(TR("Hello"), "Servus");
}

TEST_F(Languages, stayWhenADownloadFails) {
    offerPack("de-de", "T1", packSaying("Hallo"));
    ASSERT_EQ(m_nls.fetchRDF("", "KEY", false), "de-de");
    const std::string body = "0 Successful\nde-de\nT2\n" + packSaying("Servus");
    const peers::Appliance::Actions failures[] = {
        page(body, body.size() + 1),
        {"raw " + toHex("HTTP/1.0 200 OK\r\n\r\n" + body.substr(0, body.size() - 1)), "close"},
        page("1 Failure"),
        page("0 Successful\n\nT2\n" + packSaying("Servus")),
        {"cut"},
    };
    for (const auto& failure : failures) {
        m_appliance.on("/get_rdf", failure);
        EXPECT_EQ(m_nls.fetchRDF("", "KEY", false), "");
        EXPECT_EQ(fileOf("de-de"), packSaying("Hallo"));
    }
    EXPECT_EQ(CPath::listEntries(CEnvironment::GetAppDataDir()).size(), 1u);
    // The next download knows that it has still to come.
    m_appliance.on("/get_rdf", page(body));
    EXPECT_EQ(m_nls.fetchRDF("", "KEY", false), "de-de");
    EXPECT_EQ(fileOf("de-de"), packSaying("Servus"));
}

// An agent may start before its network. What the appliance has changed since, it says after that.
TEST_F(Languages, areSpokenWithoutTheApplianceToo) {
    offerPack("de-de", "T1", packSaying("Hallo"));
    ASSERT_TRUE(m_nls.loadGlobalRDF("", "KEY", false));
    currentTranslator().resetIndex();
    host::shiftClocks(1h, 1h);
    m_site.set("HOSTS", "localhost:1");
    EXPECT_TRUE(m_nls.loadGlobalRDF("de-de", "", false));
    EXPECT_EQ(TR("Hello"), "Hallo");

    m_site.set("HOSTS", m_appliance.host());
    offerPack("de-de", "T2", packSaying("Servus"));
    askForChoice();
    EXPECT_EQ(TR("Hello"), "Servus");
}

// As an earlier version has stored it, with the timestamp of the whole pack.
TEST_F(Languages, replaceAPackThatIsCutShort) {
    offerPack("de-de", "T1", packSaying("Hallo"));
    ASSERT_EQ(m_nls.fetchRDF("", "KEY", false), "de-de");
    std::filesystem::resize_file(m_nls.lastDownloadedRDFFilename("de-de"), 50);
    ASSERT_EQ(m_nls.fetchRDF("", "KEY", false), "de-de");
    EXPECT_EQ(fileOf("de-de"), packSaying("Hallo"));
}

// The agent can't start to work before. The last pack may be one that it can't use, as a newer
// appliance has sent it.
TEST_F(Languages, areNotWaitedForLong) {
    const std::pair<std::string, std::string> cases[] = {
        {packSaying("Hallo"), "Hallo"},
        {nls::testing::pack({{"Hello", "Hi"}}, {{"nosuch", ""}}), "Hello"},
    };
    for (const auto& [last, hello] : cases) {
        NLSContext nls(m_settings, m_factory);
        offerPack("de-de", "T1", packSaying("Hallo"));
        host::shiftClocks(0s, 0s);
        ASSERT_TRUE(nls.loadGlobalRDF("", "KEY", false));
        m_appliance.wait("/get_rdf");
        currentTranslator().resetIndex();
        std::ofstream(nls.lastDownloadedRDFFilename("de-de")) << last;
        host::shiftClocks(1h, 1h);
        m_appliance.on("/get_rdf", {"stall"});
        auto loading =
            std::async(std::launch::async, [&] { return nls.loadGlobalRDF("de-de", "", false); });
        m_appliance.wait("/get_rdf");
        host::shiftClocks(1h + 6s, 1h + 6s);
        EXPECT_EQ(loading.get(), hello == "Hallo");
        EXPECT_EQ(TR("Hello"), hello);
    }
}

// As when the network comes later than the agent.
TEST_F(Languages, areTheAppliancesChoiceOnceItCanBeAsked) {
    offerLocales({"en-us*"});
    m_appliance.once("/get_rdf", {"cut"});
    m_appliance.once("/get_rdf", page("0 Successful\nen-us\nT1\n" + packSaying("Howdy")));
    ASSERT_TRUE(m_nls.loadGlobalRDF("", "KEY", false));
    EXPECT_EQ(TR("Hello"), "Howdy");

    offerPack("de-de", "T1", packSaying("Hallo"));
    askForChoice();
    EXPECT_EQ(TR("Hello"), "Hallo");
}

TEST_F(Languages, areWhatTheAppliancePrefersForAgentsWithoutAKey) {
    m_appliance.on("/get_locale_list", page("1 Failure"));
    EXPECT_TRUE(m_nls.loadGlobalRDF("", "", false));
    EXPECT_EQ(m_nls.localeCode(false), "");
    offerLocales({"en-us", "de-de*"});
    offerPack("de-de", "T1", packSaying("Hallo"));
    EXPECT_TRUE(m_nls.loadGlobalRDF("", "", false));
    EXPECT_EQ(m_nls.localeCode(false), "de-de");
}

TEST_F(Languages, cantNameOtherFolders) {
    for (const char* code : {"../x", "a/b", "..", "de de", "d\xc3\xa9"}) {
        offerPack(code, "T1", packSaying("Hallo"));
        EXPECT_EQ(m_nls.fetchRDF("", "KEY", false), "");
    }
    EXPECT_THAT(CPath::listEntries(CEnvironment::GetAppDataDir()), IsEmpty());
    EXPECT_FALSE(CPath::existsPath(m_machine.path() + "x.rdf"));
    EXPECT_THAT(m_settings.listKeys("nls"), IsEmpty());
}

TEST_F(Languages, giveWayToAnotherWhenAPackIsDamaged) {
    offerLocales({"en-us*"});
    m_appliance.once("/get_rdf", page("0 Successful\nde-de\nT1\n" +
                                      nls::testing::pack({{"Hello", "Hi"}}, {{"nosuch", ""}})));
    m_appliance.once("/get_rdf", page("0 Successful\nen-us\nT1\n" + packSaying("Howdy")));
    ASSERT_TRUE(m_nls.loadGlobalRDF("de-de", "", false));
    EXPECT_EQ(TR("Hello"), "Howdy");
    EXPECT_EQ(m_nls.localeCode(false), "") << "nobody has chosen that";

    // Under the same timestamp the pack is fetched again.
    offerPack("de-de", "T1", packSaying("Hallo"));
    ASSERT_TRUE(m_nls.loadGlobalRDF("de-de", "", false));
    EXPECT_EQ(TR("Hello"), "Hallo");
}

}  // namespace
