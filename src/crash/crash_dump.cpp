/*
 * Decides at the start of a process which of two roles it has. With -sendcrash it reports the dump
 * named by the next argument and exits, so it doesn't install a crash handler itself. Otherwise it
 * has crashes handled from then on.
 */
#include "crash/crash_dump.h"

#include <cstdint>
#include <cstdlib>
#include <string_view>

#include "config/site_settings.h"
#include "host/crash.h"
#include "log/log.h"
#include "platform/folders.h"

void initializeCrashDumps(const CCmdLineArgs& arguments, CrashReport report) {
    if (const int at = arguments.find("-sendcrash"); at >= 0) {
        // The flag came last, so there is no dump to send.
        if (at + 1 == int(arguments.size())) {
            LOG(NONE, INFO) << "did not receive dump file argument -- exiting";
            exit(1);
        }
        reportCrash(arguments[at + 1], std::move(report));
        exit(0);
    }

    static std::atomic<bool> enabled;
    // Reads the table as it is now, so the site settings have to be loaded before.
    enabled = getSiteSetting("CRASHDUMP") == "1";
    const char* const unwanted = getenv("OV_NO_CRASHDUMP");
    // Only "1" counts: an empty variable or "0" leaves the handling on.
    if (!unwanted || std::string_view(unwanted) != "1")
        host::handleCrashes(CEnvironment::GetSystemTempDir().path(),
                            CEnvironment::GetExePath().path(), enabled);
}

void CrashNow(const std::string& reason) {
    LOG(NONE, FATAL_ERROR) << "EXCEPTION: CrashNow(" << reason << ")";
    // Not 0, where a sanitizer would stop, and volatile, or the compiler leaves it away.
    char* volatile nowhere = reinterpret_cast<char*>(uintptr_t(13));
    *nowhere = 0;
}
