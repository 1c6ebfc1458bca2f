#pragma once

#include <atomic>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "agent/common/events.h"
#include "agent/common/logic_interface.h"
#include "agent/update/upgrade_thread.h"
#include "laspio/socket_event_loop.h"
#include "runtime/thread.h"
#include "runtime/worker.h"

namespace harlen {

// Keeps the agent's one connection to the appliance, on a thread of its own.
//
// Each request to connect is for one attempt, and when to try again is up to the agent's logic. It
// makes this object, connects to what it wants to hear of in events(), and starts the thread:
//
//     HarlenClientProtocolThread session(logic);
//     session.events().eventConfigChanged.connect(&m_slots, ..., delegator, AlwaysQueued);
//     session.start();
//     session.requestConnect();
//
// With several appliances the next attempt goes to the next one, unless the last was successful:
// the appliance has let the agent in, and didn't fall silent soon after.
// The destructor ends the connection, and an upgrade that runs.
class HarlenClientProtocolThread {
public:
    // The logic has to outlive it.
    explicit HarlenClientProtocolThread(HarlenClientLogicInterface& logic);

    HarlenClientEvents& events() { return m_events; }

    // Does nothing when it has been started already.
    void start();
    // For a process that is about to end: the appliance gets the answers that it waits for. Takes
    // some seconds at most.
    void end();

    // Any thread may call these. The last three are for when there is a connection. Without one
    // they are only logged.
    void requestConnect();
    void disconnect();
    void requestUnharlToServer();
    void uploadStats(const wire::HarlenClient& record,
                     const HarlenClientEvents::StatsSelection& selection);

    // Where it tries to connect, one after the other.
    std::vector<std::string> applianceHosts() const;
    // The appliance of the present connection, or else of the last one.
    std::string currentHost() const;
    // Why the last attempt failed, if it did: see ConnectionResult.
    bool isApplianceBusy() const { return m_isBusy; }
    bool isDateWrong() const { return m_isDateWrong; }

private:
    void run();
    bool waitForRequest();
    std::unique_ptr<CTCPSocket> connect(const std::string& host);
    void serve(const std::string& host);

    bool checkRequestAllowed(const char* name) const;
    void onUpgradeRequested(const std::string& appChooserName, bool reset);
    void onEndpointJobRequested(const std::string& job);
    void leave();

    HarlenClientLogicInterface& m_logic;
    HarlenClientEvents m_events;
    laspio::SocketEventLoop m_eventLoop;

    mutable std::mutex m_mutex;  // for the next three
    std::condition_variable_any m_requested;
    bool m_isConnectRequested = false;
    std::string m_connectedHost;
    std::atomic<bool> m_isBusy = false;
    std::atomic<bool> m_isDateWrong = false;

    // Of the thread itself
    std::optional<int64_t> m_loginTime;  // monotonic seconds; none: the last attempt was no success
    std::unique_ptr<HarlenClientUpgradeThread> m_upgradeThread;

    Worker m_wakeups{"wakeup"};  // of other machines
    signals::has_slots m_slots;
    CThread m_thread;  // last
};

}  // namespace harlen
