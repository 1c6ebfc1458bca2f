#pragma once

#include <functional>
#include <map>
#include <string>

#include "platform/path.h"

// What the collector gets with a dump. Fields replace those that every report has.
struct CrashReport {
    std::map<std::string, std::string> fields;
    std::map<std::string, CPath> files;  // by the names that they are sent under
    // Asked first, in the process that sends it, and may still add to it. False: nothing is sent.
    std::function<bool(CrashReport&)> isWanted = {};
};

// Sends the dump of a crash to the collector that the site setting CRASH_HOST names, "host" or
// "host:port", and deletes it. Each user's program does so once an hour; the next report tells how
// many other crashes there were meanwhile.
//
// With DisableCrashdumpCleanup=1 in the registry the last dump stays beside it, as last-dump.dmp.
void reportCrash(const CPath& dump, CrashReport report = {});
