#pragma once

#include <sys/types.h>

#include <string>
#include <string_view>
#include <vector>

#include "host/error.h"

// What users see of programs: entries on the desktop and in the menu, and what opens a link. "The
// user" is currentUser().
namespace host {

struct ShortcutPlace {
    bool isDesktop = false;  // else the menu
    bool isForAllUsers = false;
    std::string folder;  // of the menu, may be empty
};

// Titles may come from outside. BadName: it can't be a file's, or names another folder.
ErrorCode createShortcut(std::string_view title, std::string_view icon,
                         const std::vector<std::string>& arguments, const ShortcutPlace& place);
ErrorCode removeShortcut(std::string_view title, const ShortcutPlace& place);

// No desktop shows what is on that of all users. So a program of each user calls this again and
// again, which links his own desktop to what is new there and removes the links to what has gone.
// Costs next to nothing when nothing has changed.
void followSharedDesktop();
// When the programs are removed: takes those links, and empty folders of theirs, from the homes of
// this machine's users. One that doesn't answer keeps this waiting.
void clearHomes();

// Lets links that begin with "scheme:" start the program, with the link as its last argument.
// Browsers ask by the title whether they may.
// Desktops look for the scheme in lower case; BadName: it isn't, or is none.
ErrorCode registerUrlScheme(std::string_view scheme, std::string_view title,
                            const std::vector<std::string>& arguments, bool isForAllUsers);
ErrorCode removeUrlScheme(std::string_view scheme, bool isForAllUsers);

// Starts a program, or opens a document or link with the program that the user has chosen for its
// kind. NoProgramForTarget: nothing here knows such choices.
Result<pid_t> openTarget(std::string_view target, const std::vector<std::string>& arguments = {});

}  // namespace host
