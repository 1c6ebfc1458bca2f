#include "host/service/console_watch.h"

#include <sys/inotify.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <cstring>
#include <string_view>
#include <utility>

#include "host/root.h"
#include "host/session.h"

namespace host {

namespace {

constexpr uint32_t nobody = 0xFFFFFFFF;
constexpr std::string_view facts = "machine.json", seat = "seat0";

uint32_t connectedSession() {
    try {
        return consoleSession();
    } catch (const std::exception&) {  // the facts are damaged, until somebody writes them again
        return nobody;
    }
}

}  // namespace

ConsoleWatch::ConsoleWatch() : m_news(inotify_init1(IN_CLOEXEC)) {
    // Before the first look, or a change right after it would be missed.
    inotify_add_watch(m_news.get(), machineRoot().c_str(), IN_MOVED_TO);
    inotify_add_watch(m_news.get(), systemPath("/run/systemd/seats").c_str(), IN_MOVED_TO);
    m_session = connectedSession();
}

uint32_t ConsoleWatch::next() {
    while (true) {
        waitForNews();
        const uint32_t session = connectedSession();
        if (session != std::exchange(m_session, session) && session != nobody)
            return session;
    }
}

// Until the login manager or a test has written who is where. Both replace their files as a whole.
void ConsoleWatch::waitForNews() {
    for (bool isThere = false; !isThere;) {
        alignas(inotify_event) std::array<char, 4096> buffer;
        const ssize_t size = read(m_news.get(), buffer.data(), buffer.size());
        if (size <= 0 && errno != EINTR)
            pause();  // there will be none
        for (ssize_t at = 0; at < size;) {
            inotify_event event;
            memcpy(&event, &buffer[at], sizeof event);
            const char* const name = &buffer[at + sizeof event];
            isThere |= event.len && (name == facts || name == seat);
            at += sizeof event + event.len;
        }
    }
}

}  // namespace host
