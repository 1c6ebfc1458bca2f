#pragma once

#include <span>
#include <vector>

#include "host/descriptor.h"
#include "host/wait.h"

namespace host {

// A broken connection is ready for whatever was asked: the next call on it tells what happened.
struct Watched {
    int socket;
    bool read, write;  // what to wait for
    bool readable = false, writable = false;
};

// Ends a wait for sockets from another thread. A signal that comes while nobody waits ends the
// next wait.
class WakeUp {
public:
    WakeUp();  // throws std::runtime_error when the system has no descriptor left

    void signal() const;
    bool reset() const;        // whether it was signalled
    bool isSignalled() const;  // and stays so

private:
    friend int waitForSockets(std::span<Watched> sockets, Wait wait, const WakeUp* wake);
    friend class SocketSet;

    Descriptor m_event;
};

// How many of the sockets are ready. 0 when time is up, the flag is set or `wake` is signalled; -1
// with NotASocket when one is no open socket. Closing a socket on another thread doesn't end a wait
// for it: that is what `wake` is for.
int waitForSockets(std::span<Watched> sockets, Wait wait, const WakeUp* wake = nullptr);

// Sockets to wait for again and again: a wait costs what is ready, not what is in the set. Any
// thread may wake it, the rest is for one.
class SocketSet {
public:
    struct Ready {
        void* context;
        bool readable, writable;
    };

    SocketSet();  // throws std::runtime_error when the system has no descriptor left

    // Adds a socket or changes what to wait for; neither removes it. False when the system refuses.
    bool watch(int socket, bool read, bool write, void* context);

    // Empty when time is up or it was woken. Not all that are ready need come at once.
    std::span<const Ready> wait(Wait wait);
    void wake() const { m_wakeUp.signal(); }

private:
    Descriptor m_set;
    WakeUp m_wakeUp;
    std::vector<Ready> m_ready;
};

}  // namespace host
