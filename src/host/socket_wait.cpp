#include "host/socket_wait.h"

#include <poll.h>
#include <sys/epoll.h>
#include <sys/eventfd.h>

#include <cerrno>
#include <stdexcept>

#include "host/socket_error.h"

namespace host {

WakeUp::WakeUp() : m_event(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {
    if (!m_event)
        throw std::runtime_error("no event to wake a waiting thread with");
}

void WakeUp::signal() const {
    eventfd_write(m_event.get(), 1);
}

bool WakeUp::reset() const {
    eventfd_t signals;
    return eventfd_read(m_event.get(), &signals) == 0;
}

bool WakeUp::isSignalled() const {
    pollfd event{m_event.get(), POLLIN, 0};
    return poll(&event, 1, 0) > 0;
}

int waitForSockets(std::span<Watched> sockets, Wait wait, const WakeUp* wake) {
    constexpr short broken = POLLHUP | POLLERR;
    std::vector<pollfd> polled;
    polled.reserve(sockets.size() + 1);
    for (const Watched& watched : sockets) {
        const int events = (watched.read ? POLLIN : 0) | (watched.write ? POLLOUT : 0);
        polled.push_back({watched.socket, short(events), 0});
    }
    if (wake)
        polled.push_back({wake->m_event.get(), POLLIN, 0});

    if (wait.abort && *wait.abort)
        return 0;
    bool isBroken = false;
    waitUntil(wait, [&](auto slice) {
        const int count = poll(polled.data(), polled.size(), int(slice.count()));
        isBroken = count < 0 && errno != EINTR;
        if (isBroken)
            keepSocketError();
        return count > 0 || isBroken;
    });
    if (isBroken)
        return -1;

    int ready = 0;
    for (size_t i = 0; i < sockets.size(); ++i) {
        const short events = polled[i].revents;
        if (events & POLLNVAL) {
            errno = ENOTSOCK;
            keepSocketError();
            return -1;
        }
        sockets[i].readable = sockets[i].read && events & (POLLIN | broken);
        sockets[i].writable = sockets[i].write && events & (POLLOUT | broken);
        ready += sockets[i].readable || sockets[i].writable;
    }
    return ready;
}

SocketSet::SocketSet() : m_set(epoll_create1(EPOLL_CLOEXEC)) {
    if (!m_set || !watch(m_wakeUp.m_event.get(), true, false, &m_wakeUp))
        throw std::runtime_error("no set of sockets to wait for");
}

bool SocketSet::watch(int socket, bool read, bool write, void* context) {
    epoll_event event{.events = (read ? EPOLLIN : 0U) | (write ? EPOLLOUT : 0U),
                      .data = {.ptr = context}};
    if (event.events == 0)
        return epoll_ctl(m_set.get(), EPOLL_CTL_DEL, socket, nullptr) == 0;
    return epoll_ctl(m_set.get(), EPOLL_CTL_MOD, socket, &event) == 0 ||
           (errno == ENOENT && epoll_ctl(m_set.get(), EPOLL_CTL_ADD, socket, &event) == 0);
}

std::span<const SocketSet::Ready> SocketSet::wait(Wait wait) {
    constexpr auto broken = EPOLLHUP | EPOLLERR;
    epoll_event events[256];
    int count = 0;
    waitUntil(wait, [&](auto slice) {
        count = epoll_wait(m_set.get(), events, std::size(events), int(slice.count()));
        return count > 0;
    });

    m_ready.clear();
    for (int i = 0; i < count; ++i) {
        const auto [happened, data] = events[i];
        if (data.ptr == &m_wakeUp)
            m_wakeUp.reset();
        else
            m_ready.push_back({data.ptr, bool(happened & (EPOLLIN | broken)),
                               bool(happened & (EPOLLOUT | broken))});
    }
    return m_ready;
}

}  // namespace host
