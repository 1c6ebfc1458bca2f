#pragma once

#include <string_view>

// Logs how the program got here, one line a function.
void logStackTrace(std::string_view sourceFile, int line);
