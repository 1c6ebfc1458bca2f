#pragma once

#include <unordered_map>
#include <vector>

#include "host/socket_wait.h"
#include "socket/socket.h"

// Waits again and again for the same sockets, any number of them.
//
//     waiter.addRead(&socket);
//     waiter.setContext(&socket, connection);
//     CMassSocketWaiter::Result ready;
//     waiter.wait(ready);
//     while (ready.next())
//         ...
//
// One thread uses it; only interrupt() may come from others. Remove a socket before it closes, and
// read it only after it was reported, or data that it has pending goes unnoticed.
class CMassSocketWaiter {
public:
    enum Event { Read = 1, Write = 2 };

    // The sockets that were ready, in no particular order. Those that have been removed since are
    // left out. A socket may turn out to have nothing to read after all.
    class Result {
    public:
        bool next();

        // Of the one that next() went to.
        ASocket* socket() const { return m_ready[m_next - 1].socket; }
        bool isReadable() const { return m_ready[m_next - 1].events & Read; }
        bool isWritable() const { return m_ready[m_next - 1].events & Write; }
        void* context() const { return m_ready[m_next - 1].context; }

    private:
        friend class CMassSocketWaiter;
        struct Ready {
            ASocket* socket;
            int events;
            uint64_t number;
            void* context;
        };

        const CMassSocketWaiter* m_waiter = nullptr;
        std::vector<Ready> m_ready;
        size_t m_next = 0;
    };

    // Any of Read and Write; 0 removes the socket and forgets its context.
    void setEvents(ASocket* socket, int events);
    int getEvents(ASocket* socket) const;
    void addRead(ASocket* socket) { setEvents(socket, getEvents(socket) | Read); }
    void addWrite(ASocket* socket) { setEvents(socket, getEvents(socket) | Write); }
    void removeRead(ASocket* socket) { setEvents(socket, getEvents(socket) & ~Read); }
    void removeWrite(ASocket* socket) { setEvents(socket, getEvents(socket) & ~Write); }
    void remove(ASocket* socket) { setEvents(socket, 0); }

    void setContext(ASocket* socket, void* context);  // for the registered ones

    // Whether a socket is ready.
    bool wait(Result& result, const host::Wait& wait = {});
    // Ends the wait, or the next one when nobody waits now.
    void interrupt() { m_sockets.wake(); }

private:
    struct Registration {
        uint64_t number = 0;  // another one each time a socket is added
        int events = 0;
        void* context = nullptr;
        bool isSuspected = false;
    };

    void suspect(ASocket* socket, Registration& registration);

    std::unordered_map<ASocket*, Registration> m_registrations;
    uint64_t m_lastNumber = 0;
    std::vector<ASocket*> m_suspected;  // may have pending data
    host::SocketSet m_sockets;
};
