#pragma once

#include <atomic>
#include <concepts>
#include <string>
#include <string_view>

namespace dato {

// Who says something, and how much it matters.
enum class LogModule { Calls = 5, Messages = 6 };
enum class LogSeverity { Error, Info, Debug, Detail, Traffic };

// Where the lines about messages and remote calls go. Nowhere until the process says so.
//
//     DATO_LOG(Calls, Debug) << "creating bind [" << name << "]";
class LogStreamInterface {
public:
    virtual ~LogStreamInterface() = default;

    // Both on any thread, with the numbers of LogModule and LogSeverity.
    virtual bool isEnabled(int module, int severity) const = 0;
    virtual void write(int module, int severity, const std::string& text) = 0;

    // Null for none. Other threads may still be writing to the one before.
    static void setInstance(LogStreamInterface* stream) { s_instance = stream; }
    static LogStreamInterface* instance() { return s_instance.load(std::memory_order_acquire); }

private:
    static std::atomic<LogStreamInterface*> s_instance;
};

namespace contrib {

// Into the program's own log, category DATO.
class TavloLogStream : public LogStreamInterface {
public:
    // For good, unless the process has another stream already.
    static void install();

    bool isEnabled(int module, int severity) const override;
    void write(int module, int severity, const std::string& text) override;
};

}  // namespace contrib

namespace detail {

// One line under construction, written when it goes out of scope.
class LogLine {
public:
    LogLine(LogModule module, LogSeverity severity)
        : m_stream(LogStreamInterface::instance()),
          m_module(int(module)),
          m_severity(int(severity)) {}
    ~LogLine() {
        if (m_stream)
            m_stream->write(m_module, m_severity, m_text);
    }
    LogLine(const LogLine&) = delete;
    LogLine& operator=(const LogLine&) = delete;

    LogLine& operator<<(std::string_view text) {
        m_text += text;
        return *this;
    }
    LogLine& operator<<(std::integral auto number) { return *this << std::to_string(number); }
    LogLine& self() { return *this; }

private:
    LogStreamInterface* const m_stream;
    const int m_module, m_severity;
    std::string m_text;
};

inline bool isLogged(LogModule module, LogSeverity severity) {
    const LogStreamInterface* stream = LogStreamInterface::instance();
    return stream && stream->isEnabled(int(module), int(severity));
}

struct Discard {
    void operator&(const LogLine&) const {}
};

}  // namespace detail
}  // namespace dato

// The texts of a line that nobody wants aren't built.
#define DATO_LOG(module, severity)                                                \
    !dato::detail::isLogged(dato::LogModule::module, dato::LogSeverity::severity) \
        ? void()                                                                  \
        : dato::detail::Discard() &                                               \
              dato::detail::LogLine(dato::LogModule::module, dato::LogSeverity::severity).self()
