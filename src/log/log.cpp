#include "log/log.h"

#include <cstdarg>
#include <cstdio>
#include <exception>

#include "host/clock.h"
#include "log/writer.h"

tavlopp_ostream::~tavlopp_ostream() {
    tavlo::Writer::instance().push(m_category, m_level,
                                   m_rest.empty() ? std::string_view(m_start, m_used) : m_rest);
}

void tavlopp_ostream::appendToRest(const char* text, size_t size) {
    if (m_rest.empty())
        m_rest.assign(m_start, m_used);
    m_rest.append(text, size);
}

tavlopp_ostream& tavlopp_ostream::operator<<(double number) {
    char text[32];
    return *this << std::string_view(text, size_t(snprintf(text, sizeof text, "%g", number)));
}

tavlopp_ostream& tavlopp_ostream::operator<<(const void* pointer) {
    char text[32];
    return *this << std::string_view(text, size_t(snprintf(text, sizeof text, "%p", pointer)));
}

void tavloPrintf(tavlo::Category category, tavlo::Level level, const char* format, ...) {
    va_list arguments, again;
    va_start(arguments, format);
    va_copy(again, arguments);

    char start[1024];
    std::string whole;
    std::string_view text;
    const int size = vsnprintf(start, sizeof start, format, arguments);
    if (size < 0) {
        text = format;
    } else if (size_t(size) < sizeof start) {
        text = {start, size_t(size)};
    } else {
        whole.resize(size_t(size));
        vsnprintf(whole.data(), whole.size() + 1, format, again);
        text = whole;
    }
    va_end(again);
    va_end(arguments);
    tavlo::Writer::instance().push(category, level, text);
}

void TavloFuncTrace::enter() {
    m_exceptions = std::uncaught_exceptions();
    m_started = host::monotonicTime();
    tavloPrintf(m_category, m_level, "-> (func:%s calls:%u)", m_name,
                tavlo::Writer::instance().countCall(m_name));
}

void TavloFuncTrace::leave() {
    const auto passed =
        std::chrono::floor<std::chrono::milliseconds>(host::monotonicTime() - m_started);
    tavloPrintf(m_category, m_level, "<- (func:%s ms:%lld)%s", m_name, (long long)passed.count(),
                std::uncaught_exceptions() > m_exceptions ? " (throwing)" : "");
}
