#include "host/shell/browser.h"

#include <unistd.h>

#include <algorithm>
#include <utility>

#include "host/files.h"
#include "host/process.h"
#include "host/root.h"
#include "host/user.h"
#include "text/strings.h"

namespace host {
namespace {

// The program for the link's scheme, as the file name of its entry in the menu.
std::string chosenEntry(const std::string& link, const Session* session) {
    const std::string scheme = toLower(link.substr(0, link.find(':')));
    // A user's settings could keep it waiting for ever.
    const auto answer = run({"timeout", "-s", "KILL", "5", "xdg-mime", "query", "default",
                             "x-scheme-handler/" + scheme},
                            {.session = session});
    return answer ? std::string(trim(answer->text)) : "";
}

// What stands behind "Exec=" for the program itself, not for one of its further actions.
std::string commandOf(const std::string& entry) {
    for (const std::string& line : linesOf(entry)) {
        if (line.starts_with("[Desktop Action"))
            break;
        if (line.starts_with("Exec="))
            return line.substr(5);
    }
    return {};
}

// Place-holders begin with "%". Those for links and files become the link, others nothing.
std::vector<std::string> filledIn(const std::string& command, const std::string& link) {
    std::vector<std::string> arguments;
    bool isQuoted = false, hasBegun = false;
    std::string argument;
    const auto end = [&] {
        if (std::exchange(hasBegun, false))
            arguments.push_back(std::exchange(argument, {}));
    };
    for (size_t i = 0; i < command.size(); ++i) {
        const char c = command[i], next = i + 1 < command.size() ? command[i + 1] : '\0';
        if (c == '"') {
            isQuoted = !isQuoted;
            hasBegun = true;
        } else if (c == ' ' && !isQuoted) {
            end();
        } else if (c == '%' && next != '%') {
            ++i;
            if (std::string_view("uUfF").find(next) != std::string_view::npos) {
                argument += link;
                hasBegun = true;
            }
        } else {
            i += c == '%' || (c == '\\' && isQuoted);
            argument += command[std::min(i, command.size() - 1)];
            hasBegun = true;
        }
    }
    end();
    return arguments;
}

}  // namespace

std::vector<std::string> browserCommand(const std::string& link, const Session* session) {
    if (const std::string entry = chosenEntry(link, session); !entry.empty()) {
        const User user = session && session->user ? *session->user : currentUser();
        const ActingAs him(user);
        for (const std::string& folder :
             {user.home + "/.local/share/", systemPath("/usr/local/share/"),
              systemPath("/usr/share/"), systemPath("/var/lib/flatpak/exports/share/"),
              systemPath("/var/lib/snapd/desktop/")}) {
            const std::string command = commandOf(folder + "applications/" + entry);
            if (!command.empty())
                return filledIn(command, link);
        }
    }
    const std::string usual = systemPath("/usr/bin/x-www-browser");
    return access(usual.c_str(), X_OK) == 0 ? std::vector{usual, link} : std::vector<std::string>();
}

}  // namespace host
