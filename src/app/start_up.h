#pragma once

#include "platform/command_line_args.h"

// What every process of the program does first, whatever it was started for: it learns which site
// it belongs to, opens its log and sees to crashes. An installation without site settings ends it.
//
// So do options that ask for something at once: --test, --test-crash, --kill-image-processes, and
// those that its own processes give each other.
void startUp(const CCmdLineArgs& arguments);
