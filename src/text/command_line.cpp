#include "text/command_line.h"

#include <optional>
#include <utility>

namespace {

constexpr std::string_view blanks = " \t\n\v";

bool needsQuoting(std::string_view argument) {
    constexpr std::string_view emptyValue = "=\"\"";
    if (argument.size() > emptyValue.size() && argument.ends_with(emptyValue))
        argument.remove_suffix(emptyValue.size());
    return argument.find_first_of(blanks) != argument.npos || argument.find('"') != argument.npos;
}

}  // namespace

std::string quoteArgument(std::string_view argument) {
    if (!needsQuoting(argument))
        return std::string(argument);

    // Backslashes are doubled only where a quote follows them.
    std::string quoted = "\"";
    size_t backslashes = 0;
    for (char c : argument) {
        if (c == '"')
            quoted.append(backslashes + 1, '\\');
        backslashes = c == '\\' ? backslashes + 1 : 0;
        quoted += c;
    }
    quoted.append(backslashes, '\\');
    quoted += '"';
    return quoted;
}

std::string buildCommandLine(const std::vector<std::string>& arguments) {
    std::string commandLine;
    for (const std::string& argument : arguments) {
        if (&argument != &arguments.front())
            commandLine += ' ';
        commandLine += quoteArgument(argument);
    }
    return commandLine;
}

std::vector<std::string> splitCommandLine(std::string_view commandLine) {
    std::vector<std::string> arguments;
    std::optional<std::string> argument;
    bool quoted = false;
    size_t backslashes = 0;
    for (char c : commandLine) {
        const size_t escapes = std::exchange(backslashes, c == '\\' ? backslashes + 1 : 0);
        if (!quoted && blanks.find(c) != blanks.npos) {
            if (argument)
                arguments.push_back(*std::exchange(argument, {}));
            continue;
        }
        if (!argument)
            argument.emplace();
        if (c != '"') {
            *argument += c;
            continue;
        }
        // Of the backslashes before a quote every second one escapes what follows it.
        argument->resize(argument->size() - (escapes + 1) / 2);
        if (escapes % 2 != 0)
            *argument += c;
        else
            quoted = !quoted;
    }
    if (argument)
        arguments.push_back(*argument);
    return arguments;
}
