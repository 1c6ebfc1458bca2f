#pragma once

#include "platform/path.h"

// Sends the dump of a crash to the collector that the site setting CRASH_HOST names, "host" or
// "host:port", and deletes it. Each user's program does so once an hour; the next report tells how
// many other crashes there were meanwhile.
//
// With DisableCrashdumpCleanup=1 in the registry the last dump stays beside it, as last-dump.dmp.
void reportCrash(const CPath& dump);
