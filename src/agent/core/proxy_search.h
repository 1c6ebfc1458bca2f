#pragma once

#include <atomic>

#include "net/fennor_connection_factory.h"
#include "runtime/signals.h"
#include "runtime/thread.h"

namespace harlen {

// Looks for proxies that lead to the appliance, on a thread of its own since that takes up to a
// minute. The destructor breaks a search off.
class ProxySearch {
public:
    // The factory has to outlive it.
    explicit ProxySearch(CFennorConnectionFactory& factory) : m_factory(factory) {}

    // Does nothing while a search is under way. One that a user has asked for also looks in the
    // settings of the user at the console, who may be asked for passwords.
    void start(bool isForUser);
    bool isRunning() const { return m_thread.isRunning() && !m_isDone; }

    signals::signal<> eventFinished;  // on the search's thread

private:
    CFennorConnectionFactory& m_factory;
    std::atomic<bool> m_isDone = false;
    CThread m_thread;  // last
};

}  // namespace harlen
