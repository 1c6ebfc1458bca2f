#include "host/service/console_watch.h"

#include <sys/inotify.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <utility>

#include "host/root.h"
#include "host/session.h"

namespace host {

namespace {

constexpr uint32_t nobody = 0xFFFFFFFF;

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

// Until the login manager or a test may have written who is where. Both replace their files as a
// whole, and what else is replaced beside these costs no more than a look.
void ConsoleWatch::waitForNews() {
    alignas(inotify_event) std::array<char, 4096> events;
    while (read(m_news.get(), events.data(), events.size()) <= 0) {
        if (errno != EINTR)
            pause();  // there will be none
    }
}

}  // namespace host
