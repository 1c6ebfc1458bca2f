#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "config/config_db.h"
#include "net/fennor_connection_factory.h"
#include "runtime/signals.h"
#include "runtime/worker.h"

// The languages that the appliance offers, and the packs with which the agent's processes speak
// them.
//
// What has been fetched stays in the settings and in the agent's data folder. A call that has to
// ask the appliance waits for it, with a bad line for minutes; when that fails it logs why and goes
// on with what is there. A language is a code such as "en-us", one of a system "en_US.UTF-8".
class NLSContext {
public:
    // Settings and factory have to outlive it. The appliance offers packs by application.
    NLSContext(AConfigDB& settings, CFennorConnectionFactory& factory,
               std::string application = "harl")
        : m_settings(settings), m_factory(factory), m_application(std::move(application)) {}

    // Throws an ev::ExitException when the process was only started to ask which languages there
    // are, and has done so. False: the argument has another meaning.
    bool handleArgument(std::string_view argument);

    struct LocaleInfo {
        std::string code;
        std::string nativeName;  // for its speakers to read
        bool isPreferred;        // by the appliance
    };
    // All that are offered. The appliance is asked once for each build of the agent, or now.
    std::vector<LocaleInfo> fetchLocaleList(bool askAgain = false);

    // The offered language that comes closest to the system's.
    LocaleInfo systemLocaleCode(std::string_view systemLocale);

    // The language that the appliance or a user has chosen, maybe none. With `validate` it is one
    // that is offered.
    std::string localeCode(bool validate);

    // Downloads the pack of a language unless that was done just now. Without a code the appliance
    // chooses by the agent's key. Returns the pack's language, or nothing when it failed. Proxies
    // may ask somebody for a password only when it is `interactive`.
    std::string fetchRDF(const std::string& localeCode, const std::string& gskey, bool interactive);
    std::string lastDownloadedRDFFilename(std::string_view localeCode);
    // A pack has been downloaded, to this path. On the thread that did it.
    signals::signal<std::string> eventDownloaded;

    // The same at the start of a process, which speaks it from then on; if need be it takes another
    // language meanwhile. When there is none, or after a few seconds, it goes on with the last
    // pack, and speaks the new one once that is there. False: there is none yet that can be used.
    bool loadGlobalRDF(const std::string& localeCode, const std::string& gskey, bool interactive);
    // Once the appliance has been reached: speaks what it chooses, unless a language was chosen
    // before and its pack could be fetched. Waits for nothing.
    void askForChoice(const std::string& gskey);
    // The process speaks another pack from now on. On whatever thread has loaded it.
    signals::signal<> eventLoaded;

private:
    std::vector<std::string> downloadLocaleList();
    static std::string preferredOf(const std::vector<LocaleInfo>& locales);

    bool speakChosen(const std::string& localeCode, const std::string& gskey, bool interactive);
    std::string fetchAndLoadRDF(const std::string& localeCode, const std::string& gskey,
                                bool interactive);
    bool speak(const std::string& localeCode);
    bool loadRDF(const std::string& localeCode);

    AConfigDB& m_settings;
    CFennorConnectionFactory& m_factory;
    const std::string m_application;
    bool m_isOwed = false;         // a pack that couldn't be fetched; for the worker alone
    Worker m_loading{"language"};  // last
};
