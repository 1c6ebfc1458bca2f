#pragma once

#include <atomic>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "agent/common/events.h"
#include "agent/common/logic_interface.h"
#include "agent/session/client_handler.h"
#include "agent/update/upgrade_thread.h"
#include "laspio/socket_event_loop.h"
#include "log/config.h"
#include "runtime/thread.h"

namespace harlen {

// Keeps the agent's one connection to the appliance, on a thread of its own.
//
// Each request to connect is for one attempt; when to make one, and where, is up to the agent's
// logic. It makes this object, connects to what it wants to hear of in events(), and starts the
// thread:
//
//     HarlenClientProtocolThread session(logic);
//     session.events().eventConfigChanged.connect(&m_slots, ..., delegator, AlwaysQueued);
//     session.start();
//     session.requestConnect("appliance.example:443");
//
// The destructor ends the connection, and an upgrade that runs.
class HarlenClientProtocolThread {
public:
    // The logic has to outlive it.
    explicit HarlenClientProtocolThread(HarlenClientLogicInterface& logic);

    HarlenClientEvents& events() { return m_events; }

    // Does nothing when it has been started already, or has been told to end.
    void start();
    // For a process that is about to end: the appliance gets the answers that it waits for, and
    // sees no more of this agent. Takes some seconds at most.
    void end();

    // Any thread may call these. The last three are for when there is a connection. Without one
    // they are only logged.
    // `isRepeated`: the last attempt at the host has failed, and the log says how.
    void requestConnect(const std::string& host, bool isRepeated = false);
    void disconnect();
    void requestUnharlToServer();
    void uploadStats(const wire::HarlenClient& record,
                     const HarlenClientEvents::StatsSelection& selection);

private:
    struct Request {
        std::string host;
        bool isRepeated;
    };
    struct Way {
        std::string peer;
        bool isProxied;
    };

    void run();
    std::optional<Request> waitForRequest();
    std::unique_ptr<CTCPSocket> connect(const std::string& host, ConnectionEnd& end);
    ConnectionEnd serve(const std::string& host);
    std::optional<bool> judge(const SessionResult& result, const Way& way);
    bool isSecondTime(const std::string& suspect);

    bool checkRequestAllowed(const char* name) const;
    void onUpgradeRequested(const std::string& appChooserName, bool reset);
    void onEndpointJobRequested(const std::string& job);
    void leave();

    HarlenClientLogicInterface& m_logic;
    HarlenClientEvents m_events;
    laspio::SocketEventLoop m_eventLoop;
    std::atomic<bool> m_isOver = false;

    std::mutex m_mutex;  // for the next two
    std::condition_variable_any m_requested;
    std::optional<Request> m_request;

    // Of the thread itself
    std::optional<tavlo::Mute> m_mute;
    std::string m_suspect;        // a host, or the peer on the way there
    int64_t m_suspicionTime = 0;  // monotonic seconds
    std::unique_ptr<HarlenClientUpgradeThread> m_upgradeThread;

    Wakeups m_wakeups;
    signals::has_slots m_slots;
    CThread m_thread;  // last
};

}  // namespace harlen
