#include "socket/socket_watch.h"

#include "runtime/thread.h"

namespace {

constinit thread_local SocketWatch* innermost = nullptr;

}  // namespace

SocketWatch::SocketWatch(const host::Wait& wait)
    : m_outer(innermost), m_abort(wait.abort), m_waiting(begin(wait, m_outer)) {
    innermost = this;
}

SocketWatch::~SocketWatch() {
    innermost = m_outer;
}

void SocketWatch::restart(const host::Wait& wait) {
    m_abort = wait.abort;
    m_waiting = begin(wait, m_outer);
}

host::Wait SocketWatch::share(int attempts) const {
    const auto left = m_waiting.rest().limit;
    return {left < std::chrono::milliseconds(0) ? left : left / attempts};
}

host::Waiting SocketWatch::begin(host::Wait wait, const SocketWatch* outer) {
    constexpr std::chrono::milliseconds none(0);
    const auto left = outer ? outer->m_waiting.rest().limit : wait.limit;
    if (left >= none && (wait.limit < none || left < wait.limit))
        wait.limit = left;
    return host::Wait{wait.limit, &AThread::current().stopFlag()};
}

host::ErrorCode SocketWatch::over() {
    for (const SocketWatch* watch = innermost; watch; watch = watch->m_outer) {
        if (watch->m_abort && *watch->m_abort)
            return host::Error::Cancelled;
    }
    return innermost ? innermost->m_waiting.over() : host::ErrorCode(host::Error::None);
}

host::ErrorCode SocketWatch::waitFor(std::span<host::Watched> sockets) {
    if (!innermost) {
        host::waitForSockets(sockets, {});
        return host::Error::None;
    }
    bool isReady = false;
    host::waitUntil(innermost->m_waiting, [&](auto slice) {
        isReady = host::waitForSockets(sockets, {slice}) != 0;
        return isReady || over();
    });
    return isReady ? host::ErrorCode(host::Error::None) : over();
}
