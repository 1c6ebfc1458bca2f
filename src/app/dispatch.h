#pragma once

#include "platform/command_line_args.h"

// What the program does with these arguments, and the exit code.
int dispatch(const CCmdLineArgs& arguments);
