#include "app/dispatch.h"

#include <iostream>
#include <stdexcept>

#include "app/installer_steps.h"
#include "app/legacy_installation.h"
#include "app/modes.h"
#include "app/run.h"
#include "app/start_up.h"
#include "config/ini_file_config_db.h"
#include "crypto/hash.h"
#include "log/log.h"
#include "net/connection_factory.h"
#include "platform/environment.h"
#include "platform/folders.h"

using namespace std::chrono_literals;

namespace {

std::string installedAppData() {
    return CINIFileConfigDB(installationSettingsFile(), {}, false).getValue("appdata");
}

void reencodeSettings() {
    convertSettingsFileToUtf8(installationSettingsFile());
    if (const std::string appData = installedAppData(); !appData.empty())
        convertSettingsFileToUtf8(ownSettingsFile(appData));
}

// Nothing when the option is missing or has nothing behind it.
std::optional<std::string> valueOf(const CCmdLineArgs& arguments, std::string_view option) {
    const int at = arguments.find(option, 1);
    if (at < 0 || at + 1 == int(arguments.size()))
        return {};
    return arguments[at + 1];
}

void findAppData(const CCmdLineArgs& arguments) {
    const std::string path = valueOf(arguments, "--appdata").value_or(installedAppData());
    if (path.empty())
        throw std::runtime_error("no appdata found in app ini nor was --appdata argument given");
    setupAppDataDir(path);
}

// All processes of an installation know its data folder, and so each other.
std::string endpointName() {
    const std::string path = CEnvironment::GetAppDataDir().path();
    return "harl-ipc-" + crypto::hash::engine()
                             .digest(crypto::hash::Algorithm::SHA1, path.data(), path.size())
                             .toHex();
}

int runCallbackButton(const std::string& endpoint, const std::string& id) {
    if (CEnvironment::GetServerLevel())
        throw std::runtime_error("--callback-button is not supported on Windows Server Core");
    return dharl::runCallbackButton(endpoint, id);
}

int runAgent(const std::string& endpoint) {
    return run({
        .service = [&](auto& db,
                       auto& proxies) { return dharl::runService(endpoint, db, proxies); },
        .full = [&](auto& db, auto& proxies) { return dharl::runAll(endpoint, db, proxies); },
    });
}

template <auto step>
int perform(const std::string&, const std::string&) {
    step();
    return 0;
}

struct Mode {
    const char* option;
    bool needsValue;  // without one it is as if the option weren't there
    int (*run)(const std::string& endpoint, const std::string& value);
};

// The first whose option is there counts, wherever that stands.
constexpr Mode modes[] = {
    {"--farewell", false,
     [](auto& endpoint, auto&) {
         dharl::indicateFarewell(endpoint);
         return 0;
     }},
    {"--launch-session", true,
     [](auto& endpoint, auto& url) {
         dharl::launchSessionFromURL(endpoint, url);
         return 0;
     }},
    {"--ui", false, [](auto& endpoint, auto&) { return dharl::runUI(endpoint); }},
    {"--callback-button", false, runCallbackButton},
    {"--installer-system-setup", false, perform<installer_system_setup>},
    {"--installer-system-cleanup", false, perform<installer_system_cleanup>},
    {"--installer-user-setup", false, perform<installer_user_setup>},
    {"--installer-user-cleanup", false, perform<installer_user_cleanup>},
    {"--verify-online", false, [](auto&, auto&) { return dharl::verifyOnline({65s}) ? 0 : 13; }},
    {"--uninstall-nsis", true,
     [](auto&, auto& legacyFolder) {
         uninstall_nsis(legacyFolder);
         return 0;
     }},
    {"--service", true,
     [](auto& endpoint, auto& name) {
         return dharl::runAsService(name, [&endpoint] { return runAgent(endpoint); });
     }},
};

int runMode(const CCmdLineArgs& arguments) {
    startUp(arguments);
    TRACE(NONE, DBG1, "main");
    if (arguments.find("--reencode-ini", 1) > 0) {
        reencodeSettings();
        return 0;
    }
    CConnectionFactory::main_hook(arguments, &dharl::proxyPrompt());
    findAppData(arguments);
    const std::string endpoint = endpointName();
    for (const Mode& mode : modes) {
        const auto value = valueOf(arguments, mode.option);
        if (value || (!mode.needsValue && arguments.find(mode.option, 1) > 0))
            return mode.run(endpoint, value.value_or(""));
    }
    return runAgent(endpoint);
}

}  // namespace

int dispatch(const CCmdLineArgs& arguments) {
    try {
        return runMode(arguments);
    } catch (const std::exception& error) {
        std::cerr << error.what() << std::endl;
        LOG(NONE, FATAL_ERROR) << "main level exception -- " << error.what();
        return 20;
    } catch (...) {
        std::cerr << "unknown error" << std::endl;
        LOG(NONE, FATAL_ERROR) << "main level unknown exception";
        return 21;
    }
}
