#pragma once

#include <string>
#include <string_view>
#include <vector>

// Command lines as one text, for log lines, settings and stored commands. Programs are started
// from the argument list itself.

// In double quotes when it has blanks or quotes. An empty argument stays empty, and so does the
// value of `NAME=""`, which installers read as "clear this property".
std::string quoteArgument(std::string_view argument);

std::string buildCommandLine(const std::vector<std::string>& arguments);

// The arguments that a program would see. Undoes buildCommandLine(), except that empty arguments
// are gone.
std::vector<std::string> splitCommandLine(std::string_view commandLine);
