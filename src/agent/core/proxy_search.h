#pragma once

#include <functional>
#include <string>

#include "net/fennor_connection_factory.h"
#include "runtime/signals.h"
#include "runtime/thread.h"

namespace harlen {

// Looks for proxies that lead to the appliance, on a thread of its own since that takes up to a
// minute, and up to two when somebody is asked for a password. Start one search after the other.
// The destructor breaks a search off.
class ProxySearch {
public:
    // The factory has to outlive it.
    explicit ProxySearch(CFennorConnectionFactory& factory) : m_factory(factory) {}

    // For a way to any of the hosts.
    void start(const CConnectionFactory::Hosts& hosts);
    // Also looks in the settings of the user at the console, who may be asked for passwords.
    void startForUser();

    // On the search's thread, with the host that was the first to answer, if that is known. Before
    // a start returns when the system has no thread to give.
    signals::signal<std::string> eventFinished;

private:
    void start(std::function<std::string()> search);

    CFennorConnectionFactory& m_factory;
    CThread m_thread;  // last
};

}  // namespace harlen
