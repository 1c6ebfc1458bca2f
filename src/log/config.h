#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "log/log.h"

// Where the log goes. A configuration is an INI text whose sections [tavlo/NAME] are outlets:
//
//     [tavlo/agent]
//     output=/var/log/agent-$START_DATE.log
//     category.ALL=Warning
//     category.SOCK=Dbg1
//
// output           a file, "syslog", "stdout", "stderr", or what registerOutlet() added, such as
//                  "udp:host:port"
// category.NAME    the least severe level that the outlet gets of that category; None for nothing.
//                  category.ALL is for those without a key of their own, else they are off
// rotate_size      a file that would grow beyond so many bytes is renamed to FILE.1, the one
//                  before to FILE.2, and the next one has its owner and rights; without the key
//                  it grows for ever. FILE.lock keeps the processes apart that share the file
// rotate_count     how many renamed files are kept (5)
// include_prefix   0: the text without time, thread and category (1)
// include_program  0: no executable name in the prefix (1)
// subseconds       digits of the time behind the second: 0, 3 or 6 (0)
// announcements    0: no lines about the log itself, such as what is wrong with this file (1)
//
// The section [tavlo/users] is for users' own processes: it counts where no other section has a
// file that may be written, and these then keep quiet about it.
//
// When two sections have the same name, the later one changes keys of the earlier.

// Back to the state of a process that has read no configuration.
void tavloInitialize();

// Reads the file and remembers its path: when it changes, or comes to be, it is read again within
// ten seconds.
void tavloReadConfig(std::string_view path);
void tavloCheckConfigReload();

// A text read before every configuration file, from the next one on.
std::string tavloGetBuiltinConfig();
void tavloSetBuiltinConfig(std::string_view text);

// A short word in every line that tells the processes of one machine apart.
void tavloSetProcessTag(std::string_view tag);

std::vector<std::string> tavloGetLogFilePaths();

// Where a program that the agent starts may write its own log: "agent-msi.log" beside "agent.log".
// Empty when the agent logs to no file or nothing of that level.
std::string tavloLogFileBeside(std::string_view suffix, tavlo::Level level);

// Puts the time at which the program started in place of $START_DATE, $START_TIME and
// $START_DATETIME: 20240229, 090507 and 20240229-090507.
std::string tavloExpandPathVariables(std::string_view path);

namespace tavlo {

// Waits until every line logged so far has reached its outlet, but no more than two seconds for
// outlets other than files. Lines of level FATAL_ERROR do so on their own, and so does the end of
// the process by exit(); before _exit() or exec() call this.
void flush();

// An outlet made outside this library, such as the UDP one of the sockets. Register it before the
// configuration is read: `make` gets what follows the prefix and returns a function that writes
// one line, on a thread where it may wait. `make` may not. What they log themselves is ignored.
using LineWriter = std::function<void(std::string_view line)>;
using LineWriterFactory = std::function<LineWriter(std::string_view rest)>;
void registerOutlet(std::string_view prefix, LineWriterFactory make);

// Keeps the process from logging in these categories for as long as it lives, for what is tried
// again and again. A category that somebody debugs, from Dbg1 on, isn't concerned.
class Mute {
public:
    explicit Mute(std::vector<Category> categories);
    ~Mute();
    Mute(const Mute&) = delete;
    Mute& operator=(const Mute&) = delete;

private:
    const std::vector<Category> m_categories;
};

// Lines of this process, for tests that look at what was logged. Enables the category at that
// level for as long as it lives.
class Capture {
public:
    explicit Capture(Category category, Level level = Level::DBG4);
    ~Capture();
    Capture(const Capture&) = delete;
    Capture& operator=(const Capture&) = delete;

    std::vector<std::string> texts() const;  // as logged, without time and thread
    bool contains(std::string_view part) const;

private:
    struct Lines;
    std::shared_ptr<Lines> m_lines;
};

}  // namespace tavlo
