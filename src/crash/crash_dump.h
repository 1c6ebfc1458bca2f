#pragma once

#include <string>

#include "crash/crash_report.h"
#include "platform/command_line_args.h"

// For the start of every process: from now on a crash leaves a dump and starts this program once
// more, which sends it to the site's collector. That process ends here.
//
// `report` goes with the dump. Only sites with CRASHDUMP=1 want it. OV_NO_CRASHDUMP=1 in the
// environment leaves crashes alone.
void initializeCrashDumps(const CCmdLineArgs& arguments = CCmdLineArgs::current(),
                          CrashReport report = {});

// Crashes, to see what becomes of that.
void CrashNow(const std::string& reason);
