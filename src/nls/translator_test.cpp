/*
 * Loads small language packs from files and checks what a translator then makes of texts, both
 * directly through TR() and by way of the packed form that EX_TR() writes and unpack_ex_tr()
 * reads. The fixture gives each test a folder and a translator without a pack. Global TR() and
 * unpack_ex_tr() go to the translator of the thread instead, which some tests use on purpose.
 * Tests that change the environment or the thread's configuration set it back at their end, as
 * both outlast the fixture.
 */
#include "nls/translator.h"

#include <gmock/gmock.h>

#include <atomic>
#include <cstdlib>
#include <filesystem>
#include <thread>

#include "host/process.h"
#include "host/testing.h"
#include "log/config.h"
#include "nls/testing.h"
#include "nls/text.h"
#include "nls/translator_configuration.h"
#include "text/hex.h"

// The C library forgets what it made of LOCPATH.
extern "C" const char* __lsan_default_suppressions() {
    return "leak:argz_add_sep";
}

namespace {

using namespace nls::testing;
using std::string;

class Translator : public ::testing::Test {
protected:
    bool load(const string& pack, bool clear = true, bool preload = false) {
        return m_translator.LoadRDF(m_folder.write(pack), "de-de", clear, preload);
    }
    // Hides the global TR() within the fixture, so tests that want the thread's translator write
    // ::TR().
    template <class... Args>
    string TR(const Args&... args) const {
        return m_translator.TR(args...);
    }

    PackFolder m_folder;
    CTranslator m_translator;
};

TEST_F(Translator, translatesWithALanguagePack) {
    // The pack is spelled out in bytes rather than built with pack(), so reader and helper can't
    // share a mistake unnoticed.
    ASSERT_TRUE(
        load(*fromHex("4f52444691388687000000028891098948656c6c6f202573008a8b00018c9109904861"
                      "6c6c6f2025730088910489456e64008a8b00018c910590456e64650091179495000196"
                      "910897434f4d50414e590091059841636d6500911a999a019b910b9c6e69785f6c6f63"
                      "616c650091069d64655f444500")));
    EXPECT_EQ(TR("  Hello %s\n", "Bob"), "Hallo Bob");
    EXPECT_EQ(TR("End"), "Ende");
    EXPECT_EQ(TR("from #COMPANY"), "from Acme");
    // Case matters: "end" isn't the key "End", so it stays untranslated and is merely trimmed.
    EXPECT_EQ(TR(" end "), "end");
    EXPECT_EQ(TR("#!$body=x"), "[#!$body=x]");
}

TEST_F(Translator, staysEnglishWithoutAPack) {
    EXPECT_EQ(::TR("Hello %s", "Bob"), "Hello Bob");
    EXPECT_EQ(unpack_ex_tr(EX_TR("Please select between %d and %d options.", 2, 5)),
              "Please select between 2 and 5 options.");
}

// The arguments are as the translation before them wrote them.
TEST_F(Translator, writesNothingThatWasNotGiven) {
    ASSERT_TRUE(load(pack({{"%d files", "%s %s %d %n"}})));
    // The number 3 goes to the first %s, which writes nothing for it; the next two directives have
    // no argument. The three spaces between them and the unknown "%n" remain.
    EXPECT_EQ(TR("%d files", 3), "   %n");
}

TEST_F(Translator, mergesTheWordsOfPacks) {
    // COMPANY comes twice. The second text takes the place of the first before markers are
    // replaced, so PRODUCT is made with "Ajax".
    ASSERT_TRUE(load(pack({}, {{"COMPANY", "Acme"},
                               {"PRODUCT", "100% #COMPANY"},
                               {"APPLIANCE", "#PRODUCT box"},
                               {"COMPANY", "Ajax"},
                               {"timeinterval", "m"},
                               {"EXTRA", "##COMPANY #EXTRA"}})));
    EXPECT_EQ(TR("#PRODUCT, #APPLIANCE"), "100% Ajax, 100% Ajax box");
    // The pack's format "m" makes minutes the largest unit, hence 7200 / 60 = 120 and no hours.
    EXPECT_EQ(TR("%timeinterval", 7200), "120 minute(s)");

    ASSERT_TRUE(load(pack({}, {{"COMPANY", "Other"}}), false));
    // PRODUCT kept the text that it got in the first load, although COMPANY has changed since.
    EXPECT_EQ(TR("#COMPANY: #PRODUCT"), "Other: 100% Ajax");
    ASSERT_TRUE(load(pack({}, {{"COMPANY", "Other"}}), true));
    // With `clear` the list starts from the defaults again, where PRODUCT has an empty text.
    EXPECT_EQ(TR("#COMPANY: #PRODUCT."), "Other: .");
}

TEST_F(Translator, keepsItsTextsWhenALoadFails) {
    // A preloaded pack translates, but leaves no trace in localeCode() and loadedAt().
    ASSERT_TRUE(load(pack({{"End", "Ende"}}), true, true));
    EXPECT_EQ(m_translator.localeCode(), "");
    EXPECT_EQ(m_translator.loadedAt(), 0);

    const tavlo::Capture log(tavlo::Category::NLS, tavlo::Level::WARNING);
    EXPECT_FALSE(load("no pack"));
    EXPECT_TRUE(log.contains("failed to load file"));
    EXPECT_FALSE(load(pack({})));
    EXPECT_TRUE(log.contains("translations and formatters were both empty"));
    // The unknown formatter name throws before any table is replaced, so "Ende" must survive
    // although this pack has "Fin".
    EXPECT_THROW(load(pack({{"End", "Fin"}}, {{"nosuch", ""}})), std::runtime_error);
    EXPECT_EQ(TR("End"), "Ende");

    ASSERT_TRUE(load(pack({{"End", "Fin"}})));
    EXPECT_EQ(TR("End"), "Fin");
    EXPECT_EQ(m_translator.localeCode(), "de-de");
    EXPECT_GT(m_translator.loadedAt(), 0);

    m_translator.resetIndex();
    EXPECT_EQ(TR("End"), "End");
    EXPECT_EQ(m_translator.loadedAt(), 0);
}

TEST_F(Translator, writesNumbersAndDatesAsThePackSays) {
    const string locales = m_folder.path() + "locales";
    std::filesystem::create_directory(locales);
    // Builds the German locale in the test's own folder, so the test doesn't depend on which
    // locales are installed.
    ASSERT_EQ(
        host::run({"/usr/bin/localedef", "-i", "de_DE", "-f", "UTF-8", locales + "/de_DE.UTF-8"})
            ->exitCode,
        0);
    // Must be set before the load, as that is when the locale is looked up.
    setenv("LOCPATH", locales.c_str(), 1);
    const string german =
        pack({{"End", "Ende"}}, {{"date", "%d. %B %Y"}}, {{"nix_locale", "de_DE"}});
    ASSERT_TRUE(load(german));
    EXPECT_EQ(TR("%d %.2f %date", 1234567, 1234.5, 1709985600), "1.234.567 1.234,50 09. März 2024");
    // Packed arguments are texts already and get no grouping dots, unlike the same number given to
    // TR().
    EXPECT_EQ(m_translator.unpack_ex_tr(EX_TR("%d", 1234567)), "1234567");

    // Most systems have only the locale of their own language.
    ASSERT_TRUE(load(pack({{"End", "Fin"}}, {}, {{"nix_locale", "xx_XX"}})));
    EXPECT_EQ(TR("End"), "Fin");
    EXPECT_EQ(TR("%d", 1234567), "1234567");
    unsetenv("LOCPATH");
}

TEST_F(Translator, packsTexts) {
    EXPECT_EQ(EX_TR("Please select between %d and %d options.", 2, 5),
              "#!$arg1=2;arg2=5;body=Please select between %d and %d options.");
    EXPECT_EQ(EX_TR("%1$s%%", "42"), "#!$arg1=42;body=%1$s%%");
    EXPECT_EQ(EX_TR("Please enter an integer value"), "Please enter an integer value");
    // Arguments are sorted by name as text, so arg10 to arg12 come before arg2. Unpacking has to
    // go by the numbers.
    EXPECT_EQ(EX_TR("%d%d%d%d%d%d%d%d%d%d%d%d", 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12),
              "#!$arg1=1;arg10=10;arg11=11;arg12=12;arg2=2;arg3=3;arg4=4;arg5=5;arg6=6;arg7=7;"
              "arg8=8;arg9=9;body=%d%d%d%d%d%d%d%d%d%d%d%d");
}

TEST_F(Translator, unpacksTexts) {
    // An entry with a translation but no key. Loading drops it, or the empty text would come out
    // as "Kopf".
    const string withoutKey =
        item(0x88) + item(0x8A) + item(0x8B, 1, 2) + item(0x8C) + text(0x90, "Kopf");
    const string one = item(0x88) + text(0x89, "One") + item(0x8A) + item(0x8B, 1, 2) + item(0x8C) +
                       text(0x90, "Eins") + text(0x9E, "id-1");
    ASSERT_TRUE(load("ORDF" + data(0x86, item(0x87, 2, 4) + withoutKey + one) +
                     data(0x94, item(0x95, 0, 2))));
    const tavlo::Capture log(tavlo::Category::NLS, tavlo::Level::ERROR);

    // Without a body nothing is written, whatever the arguments. Of arg100, arg1x and arg0 just
    // the middle one counts, read as number 1. In "%s + %s" the pack knows "One" but not "Two".
    const struct {
        string packed, text;
    } cases[] = {
        {"", ""},
        {"One", "Eins"},
        {"#^|id-1", "Eins"},
        {"#^|id-2", ""},
        {"#&%a %d b", "a %d b"},
        {"#!$arg1=5", ""},
        {"#!$arg1=;body=<%s>", "<>"},
        {"#!$arg100=x;arg1x=y;arg0=z;body=%s", "y"},
        {EX_TR("%1$s%%", "42"), "42%"},
        {EX_TR("a;b\\c=%s\n", ";\\="), "a;b\\c=;\\=\n"},
        {EX_TR("%s + %s", "One", "Two"), "Eins + Two"},
        {EX_TR("%d: %timeinterval", int64_t(1) << 40, 61),
         "1099511627776: 1 minute(s) and 1 second(s)"},
        {EX_TR("%ld", 1), ""},
    };
    for (const auto& [packed, text] : cases)
        EXPECT_EQ(m_translator.unpack_ex_tr(packed), text) << packed;
    EXPECT_TRUE(log.contains("exception -- The unpack procedure"));
    EXPECT_EQ(m_translator.textForId("id-1"), "Eins");
    EXPECT_FALSE(m_translator.textForId("id-2"));

    ASSERT_TRUE(load(pack({{"One", "Un"}})));
    // "One" was unpacked above and cached as "Eins"; the load must have emptied the cache.
    EXPECT_EQ(m_translator.unpack_ex_tr("One"), "Un");
}

TEST_F(Translator, isAnotherForOneThread) {
    const auto own = std::make_shared<CTranslator>();
    ASSERT_TRUE(own->LoadRDF(m_folder.write(pack({{"%1$u hour(s)", "%1$u Stunden"}})), "de-de",
                             true, false));
    const auto translate = [] {
        return ::TR("%timeinterval", 7200) + unpack_ex_tr("%1$u hour(s)");
    };
    // The configuration is one per thread, so setting it in a new thread leaves this one alone.
    std::thread([&] {
        TranslatorConfiguration::instance().translator = own;
        // "2 Stunden" comes from the interval, whose units are translated by the thread's
        // translator. The packed text has no argument for its number and adds " Stunden".
        EXPECT_EQ(translate(), "2 Stunden Stunden");
    }).join();
    EXPECT_EQ(translate(), "2 hour(s) hour(s)");
}

TEST_F(Translator, tellsTheTimesOfAnotherZone) {
    setenv("TZ", "UTC", 1);
    const string packed = EX_TR("%datetime", int64_t(1709985600));
    TimeOffset& offset = TranslatorConfiguration::instance().timeOffset;
    // Noon plus 3600 seconds is 1 PM. A provider that answers 0 leaves that in force, while -7200
    // replaces it and gives 10 AM. The last case repeats the first, to show that unpacking with an
    // offset left nothing in the cache.
    const struct {
        TimeOffset offset;
        const char* text;
    } cases[] = {
        {{}, "03/09/2024 12:00:00 PM"},
        {{3600, {}}, "03/09/2024 01:00:00 PM"},
        {{3600, [](int64_t) { return 0; }}, "03/09/2024 01:00:00 PM"},
        {{3600, [](int64_t time) { return time == 1709985600 ? -7200 : 0; }},
         "03/09/2024 10:00:00 AM"},
        {{}, "03/09/2024 12:00:00 PM"},
    };
    for (const auto& [other, text] : cases) {
        offset = other;
        EXPECT_EQ(TR("%datetime", int64_t(1709985600)), text);
        EXPECT_EQ(m_translator.unpack_ex_tr(packed), text);
    }
    offset = {3600, {}};
    // Adding 3600 to the largest time would overflow; the result is an empty text.
    EXPECT_EQ(TR("%datetime", INT64_MAX), "");
    offset = {};
    unsetenv("TZ");
}

TEST_F(Translator, unpacksInAnotherProcess) {
    const string path = m_folder.write(pack({{"%s has %d files", "%2$d Dateien von %1$s"}}));
    // The other process gets just the pack's path and the packed text, so all that unpacking needs
    // must be in these two.
    const auto output =
        host::run({host::builtFile("unpacking"), path, EX_TR("%s has %d files", "Bob", 3)});
    EXPECT_EQ(output->text, "3 Dateien von Bob");
}

TEST_F(Translator, translatesWhileItLoads) {
    const string packs[] = {pack({{"End", "Ende"}}), pack({{"End", "Fin"}})};
    ASSERT_TRUE(load(packs[0]));
    std::atomic<bool> done = false;
    std::thread reader([&] {
        while (!done) {
            EXPECT_THAT(TR("End"), ::testing::AnyOf("Ende", "Fin"));
            EXPECT_THAT(m_translator.unpack_ex_tr("End"), ::testing::AnyOf("Ende", "Fin"));
        }
    });
    // The last round has i = 99 and loads packs[1], hence "Fin" at the end. Until then the reader
    // may see either text, but nothing else, from the tables as well as from the cache.
    for (int i = 0; i < 100; ++i)
        load(packs[i % 2]);
    done = true;
    reader.join();
    EXPECT_EQ(m_translator.unpack_ex_tr("End"), "Fin");
}

}  // namespace
