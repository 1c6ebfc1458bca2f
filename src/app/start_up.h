#pragma once

#include <string>

#include "crash/crash_report.h"
#include "platform/command_line_args.h"

// A program of its own kind leaves out what it doesn't need.
struct StartUpOptions {
    bool installTerminateHandler = true;      // which logs what nobody has caught
    std::string siteFileName = "server.lic";  // beside the program; empty: it belongs to no site
    bool setUpLogging = true;
    bool logBanner = true;  // what program this is, and on what machine
    bool enableNls = true;
    bool enableCrashDumps = true;
    CrashReport crashReport = {};  // what it adds to reports of its crashes
};

// What every process of the program does first, whatever it was started for: it learns which site
// it belongs to, opens its log and sees to crashes. An installation without site settings ends it.
//
// So do options that ask for something at once: --test, --test-crash, --kill-image-processes, and
// those that its own processes give each other.
//
// A second call does nothing.
void startUp(const CCmdLineArgs& arguments, const StartUpOptions& options = {});
