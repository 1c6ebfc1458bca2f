#pragma once

#include <xcb/xcb.h>

#include <chrono>
#include <cstdlib>
#include <functional>
#include <future>
#include <map>
#include <memory>
#include <string>

#include "host/error.h"

// The way to the X server, for the other files of this folder.
namespace host::x11 {

struct Free {
    void operator()(void* memory) const { std::free(memory); }
};
template <class T>
using Owned = std::unique_ptr<T, Free>;

struct Disconnect {
    void operator()(xcb_connection_t* connection) const { xcb_disconnect(connection); }
};

// Whether so many bytes follow the fixed part of a reply. A broken server may count wrongly, and
// the library believes it.
template <class Reply>
bool holds(const Reply& reply, size_t bytes) {
    return sizeof(Reply) + bytes <= 32 + size_t(reply.length) * 4;
}

// A connection that is opened when it is needed, and again when the server has gone. One thread at
// a time may use it. A server that doesn't answer counts as gone after some seconds.
class Server {
public:
    // Hears of every event. Without it they are dropped.
    using OnEvent = std::function<void(const xcb_generic_event_t& event)>;

    explicit Server(OnEvent onEvent = {}) : m_onEvent(std::move(onEvent)) {}

    // False when there is no server. Calls before it, and after it has said so, are not allowed.
    bool open();
    // After that: there is one, but it hasn't answered yet.
    bool isBusy() const { return m_opening.valid(); }

    xcb_connection_t* connection() const { return m_connection.get(); }
    const xcb_screen_t& screen() const;
    xcb_window_t root() const { return screen().root; }

    xcb_atom_t atom(const char* name);
    // Null when the server lacks it. A request of it would then end the connection.
    const xcb_query_extension_reply_t* extension(xcb_extension_t& which) const;

    // Null with the X error, or BadHandle when the server is gone.
    //
    //     server.reply<xcb_get_geometry_reply_t>(xcb_get_geometry(server.connection(), window))
    template <class Reply, class Cookie>
    Owned<Reply> reply(Cookie request, ErrorCode* error = nullptr) {
        return Owned<Reply>(static_cast<Reply*>(waitForReply(request.sequence, error)));
    }

    // Returns when the server has seen all that it was asked for, or why it hasn't.
    ErrorCode settle();
    // Returns when events have come, the server has gone, or time is up.
    void waitForEvents(std::chrono::milliseconds limit);

private:
    using Connection = std::unique_ptr<xcb_connection_t, Disconnect>;

    static Connection connect();  // null when it fails
    void* waitForReply(unsigned request, ErrorCode* error);
    void takeEvents();

    const OnEvent m_onEvent;
    Connection m_connection;
    std::future<Connection> m_opening;
    bool m_silent = false;
    std::map<std::string, xcb_atom_t> m_atoms;
};

}  // namespace host::x11
