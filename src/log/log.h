#pragma once

#include <array>
#include <atomic>
#include <charconv>
#include <chrono>
#include <concepts>
#include <cstdint>
#include <string>
#include <string_view>

// The program's log: one line a statement, by category and level.
//
//     LOG(SOCK, INFO) << "connected to " << host << ":" << port;
//     LOGF(UTIL, DBG1, "copying: '%s' to '%s'", from.c_str(), to.c_str());
//     TRACE(SOCK, DBG1, "CTCPSocket::connect");     // the rest of the scope, in and out
//
// A line that nobody wants costs one look-up in a table: its texts aren't built. Whoever logs
// needs no line feed at the end. Where the lines go is the business of log/config.h.

namespace tavlo {

enum class Category : uint8_t {
    NONE,
    CORE,
    UTIL,
    UTIL_SECURITY_CRED,
    UTIL_GSSAPI,
    TEST,
    EVENT,
    USER,
    SOCK,
    SOCK_HTTP,
    SOCK_PROXY,
    SOCK_RESOLV,
    SOCK_STRM,
    LASPIO,
    THIN,
    NETSCAN,
    CRYPTO,
    DATO,
    REP,
    GWS,
    NLS,
    NSPW,
    COM_INSTALLER,
    HARLEN_CLIENT,
    HARLEN_PROTOCOL,
    AUTO_UPDATER,
};

inline constexpr size_t categoryCount = size_t(Category::AUTO_UPDATER) + 1;

enum class Level : uint8_t {
    NONE,
    FATAL_ERROR,
    ERROR,
    WARNING,
    NOTICE,
    INFO,
    DBG1,
    DBG2,
    DBG3,
    DEVEL,
    DBG4,
};

inline constexpr size_t levelCount = 11;

namespace detail {
// Whether any outlet takes lines of that category and level.
extern std::array<std::array<std::atomic<bool>, levelCount>, categoryCount> enabled;
}  // namespace detail

inline bool isEnabled(Category category, Level level) {
    return detail::enabled[size_t(category)][size_t(level)].load(std::memory_order_relaxed);
}

// What the lines of the calling thread call it.
void nameThread(std::string_view name);

}  // namespace tavlo

// One line under construction, written when it goes out of scope. Without a LOG() around it
// the caller tests `isEnabled` first.
class tavlopp_ostream {
public:
    tavlopp_ostream(tavlo::Category category, tavlo::Level level)
        : m_category(category), m_level(level) {}
    ~tavlopp_ostream();
    tavlopp_ostream(const tavlopp_ostream&) = delete;
    tavlopp_ostream& operator=(const tavlopp_ostream&) = delete;

    tavlopp_ostream& operator<<(std::string_view text) {
        append(text.data(), text.size());
        return *this;
    }
    tavlopp_ostream& operator<<(const char* text) {
        return *this << (text ? std::string_view(text) : "(null)");
    }
    tavlopp_ostream& operator<<(const std::string& text) { return *this << std::string_view(text); }
    tavlopp_ostream& operator<<(char character) {
        append(&character, 1);
        return *this;
    }
    tavlopp_ostream& operator<<(bool value) { return *this << (value ? '1' : '0'); }
    template <std::integral T>
    tavlopp_ostream& operator<<(T number) {
        char digits[24];
        auto end = std::to_chars(digits, digits + sizeof digits, number).ptr;
        append(digits, size_t(end - digits));
        return *this;
    }
    tavlopp_ostream& operator<<(double number);
    tavlopp_ostream& operator<<(const void* pointer);

    // Lets a line that is still a temporary be given to an operator<< of another class.
    tavlopp_ostream& self() { return *this; }

    // "[", the value, "]"
    template <class T>
    tavlopp_ostream& writeBracketed(const T& value) {
        return *this << '[' << value << ']';
    }

private:
    void append(const char* text, size_t size) {
        if (size <= sizeof m_start - m_used && m_rest.empty()) {
            std::char_traits<char>::copy(m_start + m_used, text, size);
            m_used += size;
        } else {
            appendToRest(text, size);
        }
    }
    void appendToRest(const char* text, size_t size);

    tavlo::Category m_category;
    tavlo::Level m_level;
    size_t m_used = 0;
    char m_start[488];
    std::string m_rest;  // the whole line, once it has outgrown m_start
};

namespace tavlo::detail {
// Makes LOG() an expression without a value, safe in an if without braces.
struct Discard {
    void operator&(const tavlopp_ostream&) const {}
};
}  // namespace tavlo::detail

// A line in the manner of printf, for an enabled category and level.
void tavloPrintf(tavlo::Category category, tavlo::Level level, const char* format, ...)
    __attribute__((format(printf, 3, 4)));

// Writes "-> (func:" with the name and its number of calls when it begins and "<- (func:" with
// the milliseconds when it ends, "(throwing)" when an exception ends it. `name` must outlive it.
class TavloFuncTrace {
public:
    TavloFuncTrace(const char* name, tavlo::Category category, tavlo::Level level)
        : m_name(tavlo::isEnabled(category, level) ? name : nullptr),
          m_category(category),
          m_level(level) {
        if (m_name)
            enter();
    }
    ~TavloFuncTrace() {
        if (m_name)
            leave();
    }
    TavloFuncTrace(const TavloFuncTrace&) = delete;
    TavloFuncTrace& operator=(const TavloFuncTrace&) = delete;

private:
    void enter();
    void leave();

    const char* m_name;
    tavlo::Category m_category;
    tavlo::Level m_level;
    int m_exceptions = 0;
    std::chrono::microseconds m_started{};
};

#define LOG(category, level)                                          \
    !tavlo::isEnabled(tavlo::Category::category, tavlo::Level::level) \
        ? void()                                                      \
        : tavlo::detail::Discard() &                                  \
              tavlopp_ostream(tavlo::Category::category, tavlo::Level::level).self()

#define LOGF(category, level, ...)                                                         \
    do {                                                                                   \
        if (tavlo::isEnabled(tavlo::Category::category, tavlo::Level::level)) [[unlikely]] \
            tavloPrintf(tavlo::Category::category, tavlo::Level::level, __VA_ARGS__);      \
    } while (false)

#define TRACE(category, level, name) \
    TavloFuncTrace traceOfThisScope(name, tavlo::Category::category, tavlo::Level::level)
