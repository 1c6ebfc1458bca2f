#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <string_view>

#include "log/log.h"

namespace tavlo {

// As lines show them. The configuration may write them in any case.
std::string_view nameOf(Category category);
std::string_view nameOf(Level level);
std::optional<Level> levelOf(std::string_view name);

struct Line {
    Category category;
    Level level;
    std::chrono::microseconds time;           // since 1970, UTC
    std::chrono::milliseconds sincePrevious;  // of the same thread
    uint32_t threadId;
    std::string_view threadName;
    std::string_view text;
};

// "20240229 09:05:07"
std::string localTimeText(std::chrono::seconds time);

// How one outlet wants its lines.
struct Style {
    bool prefix = true;   // false: the text alone
    bool program = true;  // with the executable's name
    int subseconds = 0;   // digits of the time behind the second: 0, 3 or 6
};

// Turns lines into text:
//
//     20240229 09:05:07.123     12 vorla 4711 main(00001267) HSVC SOCK:INFO> connected
//
// The text stays one line, and no terminal obeys it, whatever it holds: line feeds, carriage
// returns and other control characters inside it are written as \n, \r and \x1b. Line ends at its
// end are left out.
class LineFormat {
public:
    LineFormat();

    void setProcessId(int id) { m_processId = std::to_string(id); }
    void setTag(std::string_view tag) { m_tag = tag; }

    void append(std::string& to, const Line& line, const Style& style);

private:
    void appendPrefix(std::string& to, const Line& line, const Style& style);
    std::string m_program;
    std::string m_processId;
    std::string m_tag;
    std::chrono::seconds m_second{-1};  // of the previous line
    std::string m_secondText;
};

}  // namespace tavlo
