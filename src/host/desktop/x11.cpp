#include "host/desktop/x11.h"

#include <poll.h>
#include <xcb/damage.h>
#include <xcb/randr.h>
#include <xcb/shape.h>
#include <xcb/shm.h>
#include <xcb/xcbext.h>
#include <xcb/xfixes.h>
#include <xcb/xtest.h>

#include <chrono>
#include <mutex>

#include "host/aside.h"

namespace host::x11 {

using namespace std::chrono_literals;

namespace {

bool isAlive(xcb_connection_t* connection) {
    pollfd server{xcb_get_file_descriptor(connection), 0, 0};
    return !xcb_connection_has_error(connection) && poll(&server, 1, 0) == 0;
}

// Whether all that the greeting counts is there, and a screen is among it.
bool isComplete(const xcb_setup_t& setup) {
    const size_t size = 8 + size_t(setup.length) * 4;
    if (size < sizeof setup)
        return false;
    size_t end = sizeof setup + (setup.vendor_len + 3U) / 4 * 4 +
                 setup.pixmap_formats_len * sizeof(xcb_format_t);
    const auto take = [&](size_t bytes) { return (end += bytes) <= size; };
    // With a smaller limit the library waits for itself.
    constexpr int leastLimit = 4096;
    if (setup.maximum_request_length < leastLimit || setup.roots_len == 0 ||
        !take(sizeof(xcb_screen_t)))
        return false;
    const xcb_screen_t& screen = *xcb_setup_roots_iterator(&setup).data;
    auto depth = xcb_screen_allowed_depths_iterator(&screen);
    for (int i = 0; i < screen.allowed_depths_len; ++i, xcb_depth_next(&depth)) {
        if (!take(sizeof(xcb_depth_t)) || !take(depth.data->visuals_len * sizeof(xcb_visualtype_t)))
            return false;
    }
    return true;
}

}  // namespace

Server::Connection Server::connect() {
    // The library finds its credentials in memory that all threads share.
    static auto& mutex = *new std::mutex;
    std::unique_lock lock(mutex);
    Connection connection(xcb_connect(nullptr, nullptr));
    lock.unlock();
    if (xcb_connection_has_error(connection.get()) || !isComplete(*xcb_get_setup(connection.get())))
        return nullptr;
    for (auto* extension :
         {&xcb_damage_id, &xcb_randr_id, &xcb_shape_id, &xcb_shm_id, &xcb_test_id, &xcb_xfixes_id})
        xcb_get_extension_data(connection.get(), extension);
    return connection;
}

bool Server::open() {
    if (m_connection && !m_silent && isAlive(m_connection.get()))
        return true;
    m_connection.reset();

    // The library waits for a frozen server without limit. Then it does so on a thread of its own,
    // and later calls look whether it is through.
    const bool isNew = !m_opening.valid();
    if (isNew)
        m_opening = callAside(connect);
    auto opened = answerOf(m_opening, Wait{isNew ? 2s : 0s});
    if (!opened)
        return false;
    m_connection = *std::move(opened);
    m_silent = false;
    m_atoms.clear();
    return m_connection && !xcb_connection_has_error(m_connection.get());
}

const xcb_screen_t& Server::screen() const {
    return *xcb_setup_roots_iterator(xcb_get_setup(m_connection.get())).data;
}

const xcb_query_extension_reply_t* Server::extension(xcb_extension_t& which) const {
    const auto* data = xcb_get_extension_data(connection(), &which);
    return data && data->present ? data : nullptr;
}

xcb_atom_t Server::atom(const char* name) {
    const auto [found, isNew] = m_atoms.try_emplace(name, XCB_ATOM_NONE);
    if (isNew) {
        const auto reply = this->reply<xcb_intern_atom_reply_t>(
            xcb_intern_atom(connection(), false, uint16_t(found->first.size()), name));
        if (reply)
            found->second = reply->atom;
    }
    return found->second;
}

void* Server::waitForReply(unsigned request, ErrorCode* error) {
    xcb_connection_t* const connection = m_connection.get();
    void* reply = nullptr;
    xcb_generic_error_t* failure = nullptr;
    xcb_flush(connection);
    const auto isThere = [&](std::chrono::milliseconds slice) {
        if (xcb_poll_for_reply(connection, request, &reply, &failure) ||
            xcb_connection_has_error(connection))
            return true;
        pollfd server{xcb_get_file_descriptor(connection), POLLIN, 0};
        poll(&server, 1, int(slice.count()));
        return false;
    };
    if (!m_silent)
        m_silent = waitUntil(Wait{3s}, isThere) != Error::None;

    takeEvents();
    const Owned<xcb_generic_error_t> kept(failure);
    if (error)
        *error = reply ? Error::None : kept ? kept->error_code : ErrorCode(Error::BadHandle);
    return reply;
}

// An answer to anything means that it has.
ErrorCode Server::settle() {
    ErrorCode error;
    reply<xcb_get_input_focus_reply_t>(xcb_get_input_focus(connection()), &error);
    return error;
}

// Some come though nobody has asked for them.
void Server::takeEvents() {
    while (const Owned<xcb_generic_event_t> event{xcb_poll_for_queued_event(connection())}) {
        if (m_onEvent)
            m_onEvent(*event);
    }
}

void Server::waitForEvents(std::chrono::milliseconds limit) {
    pollfd server{xcb_get_file_descriptor(connection()), POLLIN, 0};
    poll(&server, 1, int(limit.count()));
    if (const Owned<xcb_generic_event_t> event{xcb_poll_for_event(connection())};
        event && m_onEvent)
        m_onEvent(*event);
    takeEvents();
}

}  // namespace host::x11
