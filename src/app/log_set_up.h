#pragma once

#include <string>

#include "platform/command_line_args.h"

// Looks for the log's configuration where administrators put it: "tavlo.ini", or one that names the
// company or the agent, too, in the machine's configuration folder, beside the program's folder,
// and for an ordinary user also in his home or on his desktop.
void setUpLog();

// What the log says first: which program this is, how it was started, and on what machine.
void logStart(const CCmdLineArgs& arguments);

// What the lines of this process are marked with, and ":E" when it has all rights.
void tagProcess(const std::string& tag);
