#include "log/line.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>

#include "host/clock.h"
#include "text/strings.h"

namespace tavlo {

namespace {

constexpr std::string_view categoryNames[] = {
    "NONE",
    "CORE",
    "UTIL",
    "UTIL_SECURITY_CRED",
    "UTIL_GSSAPI",
    "TEST",
    "EVENT",
    "USER",
    "SOCK",
    "SOCK_HTTP",
    "SOCK_PROXY",
    "SOCK_RESOLV",
    "SOCK_STRM",
    "LASPIO",
    "THIN",
    "NETSCAN",
    "CRYPTO",
    "DATO",
    "REP",
    "GWS",
    "NLS",
    "NSPW",
    "COM_INSTALLER",
    "HARLEN_CLIENT",
    "HARLEN_PROTOCOL",
    "AUTO_UPDATER",
};
static_assert(std::size(categoryNames) == categoryCount);

constexpr std::string_view levelNames[] = {
    "NONE", "FATAL_ERROR", "ERROR", "WARNING", "NOTICE", "INFO",
    "DBG1", "DBG2",        "DBG3",  "DEVEL",   "DBG4",
};
static_assert(std::size(levelNames) == levelCount);

// In columns of at least `width`, filled with `fill` on the left.
template <class T>
void appendNumber(std::string& to, T number, size_t width, char fill, int base = 10) {
    char digits[24];
    const auto size = size_t(std::to_chars(digits, std::end(digits), number, base).ptr - digits);
    if (size < width)
        to.append(width - size, fill);
    to.append(digits, size);
}

// How many bytes of the text are one control character. The newer ones take two in UTF-8.
size_t controlSize(std::string_view text) {
    const auto first = uint8_t(text[0]);
    if ((first < ' ' && first != '\t') || first == 0x7F)
        return 1;
    return first == 0xC2 && text.size() > 1 && uint8_t(text[1]) < 0xA0 ? 2 : 0;
}

void appendOneLine(std::string& to, std::string_view text) {
    while (text.ends_with('\n') || text.ends_with('\r'))
        text.remove_suffix(1);
    while (!text.empty()) {
        size_t plain = 0;
        while (plain < text.size() && !controlSize(text.substr(plain)))
            ++plain;
        to += text.substr(0, plain);
        text.remove_prefix(plain);
        if (text.empty())
            return;
        const size_t size = controlSize(text);
        const char control = text[size - 1];
        to += control == '\n' ? "\\n" : control == '\r' ? "\\r" : "\\x";
        if (control != '\n' && control != '\r')
            appendNumber(to, uint8_t(control), 2, '0', 16);
        text.remove_prefix(size);
    }
}

}  // namespace

std::string_view nameOf(Category category) {
    return categoryNames[size_t(category)];
}
std::string_view nameOf(Level level) {
    return levelNames[size_t(level)];
}
std::optional<Level> levelOf(std::string_view name) {
    const auto found = std::ranges::find_if(
        levelNames, [=](std::string_view each) { return equalsIgnoreCase(each, name); });
    if (found == std::end(levelNames))
        return {};
    return Level(found - std::begin(levelNames));
}

std::string localTimeText(std::chrono::seconds time) {
    const std::chrono::seconds local = time + std::chrono::seconds(host::utcOffset(time));
    const auto day = std::chrono::floor<std::chrono::days>(local);
    const std::chrono::year_month_day date{std::chrono::sys_days(day)};
    const std::chrono::hh_mm_ss clock(local - day);
    char text[32];
    snprintf(text, sizeof text, "%04d%02u%02u %02d:%02d:%02d", int(date.year()),
             unsigned(date.month()), unsigned(date.day()), int(clock.hours().count()),
             int(clock.minutes().count()), int(clock.seconds().count()));
    return text;
}

LineFormat::LineFormat() : m_program(program_invocation_short_name) {
    setProcessId(getpid());
}

void LineFormat::append(std::string& to, const Line& line, const Style& style) {
    if (style.prefix)
        appendPrefix(to, line, style);
    appendOneLine(to, line.text);
}

void LineFormat::appendPrefix(std::string& to, const Line& line, const Style& style) {
    const auto second = std::chrono::floor<std::chrono::seconds>(line.time);
    if (second != m_second) {
        m_second = second;
        m_secondText = localTimeText(second);
    }
    to += m_secondText;
    if (style.subseconds > 0) {
        const auto rest = (line.time - second).count();
        to += '.';
        if (style.subseconds > 3)
            appendNumber(to, rest, 6, '0');
        else
            appendNumber(to, rest / 1000, 3, '0');
    }
    to += ' ';
    appendNumber(to, line.sincePrevious.count(), 6, ' ');
    to += ' ';
    if (style.program) {
        to += m_program;
        to += ' ';
    }
    to += m_processId;
    to += ' ';
    to += line.threadName;
    to += '(';
    appendNumber(to, line.threadId, 8, '0', 16);
    to += ") ";
    if (!m_tag.empty()) {
        to += m_tag;
        to += ' ';
    }
    to += nameOf(line.category);
    to += ':';
    to += nameOf(line.level);
    to += "> ";
}

}  // namespace tavlo
