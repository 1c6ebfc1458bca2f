#include "app/run.h"

#include <iostream>

#include "config/ini_file_config_db.h"
#include "config/mirror_config_db.h"
#include "host/files.h"
#include "host/install/installer.h"
#include "host/removals.h"
#include "log/config.h"
#include "log/log.h"
#include "platform/environment.h"
#include "platform/folders.h"
#include "platform/shexec.h"
#include "runtime/clocks.h"
#include "runtime/event_queue.h"
#include "runtime/thread.h"
#include "text/strings.h"

using namespace std::chrono_literals;

namespace {

constexpr auto uninstalledKey = "uninstalled_timestamp";

struct Stores {
    const CDir secure = CEnvironment::GetAppDataDir() / "secure";
    CINIFileConfigDB own{ownSettingsFile()};
    CINIFileConfigDB installation{installationSettingsFile()};
    CMirrorConfigDB settings{own, installation};

    CINIFileConfigDB ownProxies{secure / "proxy.ini"};
    CINIFileConfigDB oldProxies{secure / "proxy.ini", "Proxy"};  // where older builds had them
    CMirrorConfigDB proxySettings{ownProxies, oldProxies, CMirrorConfigDB::ReadSync::ToPrimary};
};

void uninstall(const dharl::Uninstall& why, AConfigDB& settings, const std::string& product) {
    tavloSetProcessTag("HUIN");
    LOG(HARLEN_CLIENT, INFO) << "uninstalling -- " << why.reason;
    std::vector<std::string> command = {"msiexec.exe", "/qn"};
    if (const std::string log = tavloLogFileBeside("-msi", tavlo::Level::ERROR); !log.empty())
        command.insert(command.end(), {"/l*v", log});
    command.insert(command.end(), {"/x", product});
    if (!why.sendFarewell)
        command.push_back("SEND_FAREWELL=\"\"");
    if (!isRunningAsService())
        command.push_back("ALLUSERS=\"\"");

    settings.setValue(uninstalledKey, std::to_string(clocks::wallSeconds()));
    if (const host::ErrorCode error = host::installer::start(command)) {
        LOG(HARLEN_CLIENT, ERROR) << "can't start the removal -- " << host::errorText(error);
        settings.deleteValue(uninstalledKey);  // the next start tries again
    }
}

// A service that fails is started again by its supervisor.
void startAgain(const CCmdLineArgs& arguments) {
    if (isRunningAsService())
        return;
    // Also when the thread was asked to stop, as that is how --full ends its user interface.
    host::waitUntil({{10s}}, [](auto slice) {
        std::this_thread::sleep_for(slice);
        return false;
    });
    shexec_background_detached_argv(arguments);
}

// The option that somebody has mistyped, or given no value. What may belong to it can be a secret.
std::string unhandledOption(const CCmdLineArgs& arguments) {
    const size_t first = arguments.find("--appdata", 1) == 1 ? 3 : 1;
    const std::string option = first < arguments.size() ? arguments[first] : "";
    return option.starts_with('-') ? option.substr(0, option.find_first_of("=:? ")) : "";
}

// Two agents would overwrite each other's state.
host::Result<host::FileLock> takeData(std::chrono::milliseconds limit) {
    return host::FileLock::take((CEnvironment::GetAppDataDir() / "secure/agent.lock").path(),
                                {limit, &AThread::current().stopFlag()});
}

}  // namespace

int run(const AgentModes& modes, const CCmdLineArgs& arguments) {
    TRACE(HARLEN_CLIENT, DBG1, "run");
    Stores stores;
    const auto has = [&](const char* option) { return arguments.find(option, 1) > 0; };
    bool hasStarted = false;
    const auto fail = [&](int exitCode) {
        if (hasStarted) {
            LOG(HARLEN_CLIENT, INFO) << "will respawn";
            startAgain(arguments);
        }
        return exitCode;
    };
    try {
        if (has("--uninstall"))
            throw dharl::Uninstall{"explicit request", true};
        if (clocks::isRecent(stringToInt64(stores.settings.getValue(uninstalledKey)), 3600)) {
            LOG(HARLEN_CLIENT, WARNING) << "we were uninstalled within the last hour -- bailing";
            return 0;
        }
        if (!has("--service") && !has("--full")) {
            const std::string option = unhandledOption(arguments);
            std::cerr << "unhandled arguments" << (option.empty() ? "" : ": " + option)
                      << std::endl;
            throw std::runtime_error("unhandled arguments");
        }
        const auto lock = takeData(5s);  // the last one may still be on its way out
        if (lock.code() == host::Error::TimedOut) {
            LOG(HARLEN_CLIENT, INFO) << "another agent works with the same data -- returning 31";
            return 31;
        }
        hasStarted = true;
        host::finishRemovals();
        return (has("--service") ? modes.service : modes.full)(stores.settings,
                                                               stores.proxySettings);
    } catch (const ev::ExitException& end) {
        return end.code();
    } catch (const dharl::Uninstall& why) {
        uninstall(why, stores.settings, stores.installation.getValue("msi_product_code"));
        return 26;
    } catch (const dharl::Respawn&) {
        LOG(HARLEN_CLIENT, INFO) << "respawning harlen client";
        startAgain(arguments);
        return 29;
    } catch (const std::exception& error) {
        LOG(HARLEN_CLIENT, FATAL_ERROR) << "run level exception -- " << error.what();
        return fail(27);
    } catch (...) {
        LOG(HARLEN_CLIENT, FATAL_ERROR) << "run level unknown exception";
        return fail(28);
    }
}

bool isAgentRunning() {
    return takeData(0s).code() == host::Error::TimedOut;
}
