#include "app/start_up.h"

#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <exception>
#include <iostream>
#include <set>

#include "app/log_set_up.h"
#include "config/site_settings.h"
#include "crash/crash_dump.h"
#include "dato/ar/type_name.h"
#include "dato/io/log_stream.h"
#include "host/process.h"
#include "log/config.h"
#include "log/log.h"
#include "nls/translator.h"
#include "platform/folders.h"
#include "platform/general_exec.h"
#include "platform/shexec.h"
#include "runtime/connections.h"
#include "runtime/stack_trace.h"
#include "service/service_win32.h"
#include "text/strings.h"

namespace {

std::terminate_handler previousHandler;

void logException(const std::exception_ptr& exception) {
    try {
        std::rethrow_exception(exception);
    } catch (const std::exception& error) {
        LOG(NONE, FATAL_ERROR) << "exception caught -- " << cppTypeName(typeid(error)) << " -- "
                               << error.what();
    } catch (const std::string& text) {
        LOG(NONE, FATAL_ERROR) << "string exception caught -- " << text;
    } catch (...) {
        LOG(NONE, FATAL_ERROR) << "unknown exception caught";
    }
}

void onTerminate() {
    LOG(NONE, FATAL_ERROR) << "std::terminate called...";
    logStackTrace(__FILE__, __LINE__);
    if (const auto exception = std::current_exception())
        logException(exception);
    else
        LOG(TEST, FATAL_ERROR) << "no exception was in flight at this time";
    previousHandler();
}

// An installer that wants to replace the program ends all that run it.
void killImageProcesses(const CCmdLineArgs& arguments) {
    if (arguments.find("--kill-image-processes", 1) < 0)
        return;
    std::set<int64_t> spared = {getpid()};
    for (size_t i = 1; i + 1 < arguments.size(); ++i) {
        if (arguments[i] == "--kill-image-processes-exclude")
            spared.insert(stringToInt64(arguments[i + 1]));
    }
    const std::string own = CEnvironment::GetExePath().path();
    for (const int process : listProcesses()) {
        if (spared.contains(process) || getProcessImagePath(process) != own)
            continue;
        LOG(NONE, INFO) << "killing pid: " << process;
        host::kill(process);
    }
    exit(0);
}

void loadSite(const std::string& file) {
    try {
        loadSiteSettings(CEnvironment::GetExeDir() / file);
    } catch (const std::exception& error) {
        std::cerr << error.what() << std::endl;
        exit(-1);
    }
}

// The user's processes speak the language that was installed with them, others until they have
// fetched their own.
void preloadLanguage() {
    LOG(NONE, DBG1) << "Enabling NLS";
    CTranslator& translator = globalTranslator();
    if (!translator.localeCode().empty())
        LOG(NLS, ERROR) << "gTranslator was unexpectedly already initialized";
    const CPath pack = CEnvironment::GetBaseDir() / "preload-en-us.rdf";
    if (!pack.exists()) {
        LOG(NLS, NOTICE) << pack.path() << " does not exist";
        return;
    }
    LOG(NONE, DBG1) << "Loading NLS preload at " << pack.path();
    try {
        translator.LoadRDF(pack, "en-us", true, true);
    } catch (const std::exception& error) {
        LOG(NLS, ERROR) << "exception while initializing gTranslator -- " << error.what();
    }
}

}  // namespace

void startUp(const CCmdLineArgs& arguments, const StartUpOptions& options) {
    static bool hasStarted = false;
    if (std::exchange(hasStarted, true))
        return;
    if (options.installTerminateHandler)
        previousHandler = std::set_terminate(onTerminate);
    tavloInitialize();
    dato::contrib::TavloLogStream::install();
    killImageProcesses(arguments);
    if (arguments.find("-test") >= 0 || arguments.find("--test") >= 0)
        exit(0);
    if (!options.siteFileName.empty())
        loadSite(options.siteFileName);
    signals::detail::check_emit_thread = getSiteSetting("QA") == "1";
    if (options.setUpLogging) {
        setUpLog();
        if (options.logBanner)
            logStart(arguments);
    }
    AServiceWin32::init(arguments);
    if (options.enableNls)
        preloadLanguage();
    if (options.enableCrashDumps) {
        LOG(NONE, DBG1) << "Enabling crashdumps";
        LOG(NONE, DBG1) << "Creating crashdump handler";
        LOG(NONE, DBG1) << "Initializing crashdump handler";
        initializeCrashDumps(arguments, options.crashReport);
    }
    LOG(NONE, INFO) << "Executing main hook";
    generalExecMain();
    if (arguments.find("--test-crash") >= 0)
        CrashNow("asked to");
}
