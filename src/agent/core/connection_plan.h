#pragma once

#include <cstdint>
#include <limits>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "agent/common/events.h"
#include "agent/common/settings.h"
#include "agent/core/client_connector.h"

namespace harlen {

// Where the agent may connect to.
struct Appliance {
    enum Kind {    // in the order in which to try them
        Node,      // of the cluster
        SiteHost,  // that the site settings name
        Off,       // a node that is switched off
    };

    std::string host;  // "host:port"
    Kind kind;

    bool operator==(const Appliance&) const = default;
};

// When the agent connects next, and to which appliance.
//
// It has no thread, socket or clock: it is told what happens, and says what to do now. So whatever
// keeps an agent away from its appliance stands here, and a test can play the day of a large fleet.
//
//     plan.ended({.isBusy = true}, now);
//     const ConnectionPlan::Step step = plan.next(now);  // again at step.until, or after any event
//
// An active agent that loses its appliance is back within seconds. When an attempt fails, or when
// that happens again and again, it waits for its turn (client_connector.h). A passive one comes at
// its interval, and sooner when there is a reason.
class ConnectionPlan {
public:
    using Moment = CClientConnector::Moment;
    static constexpr int64_t never = std::numeric_limits<int64_t>::max();

    // The settings have to outlive it.
    ConnectionPlan(HarlenClientSettings& settings, const Moment& now);

    struct Step {
        enum Kind { Wait, Connect, Leave, DetectProxy, Respawn } kind;
        std::string host = {};  // to connect to
        int64_t until = never;  // to wait, by the monotonic clock
    };
    // What to do now. It counts as begun.
    Step next(const Moment& now);

    // What has happened:

    // These are the appliances now, the best first. An agent that is connected to another one moves
    // there, but not with all others at once.
    void setAppliances(std::vector<Appliance> appliances, const Moment& now);
    void configure(const wire::HarlenClientConfig& config, const Moment& now);

    void enable();   // and connect now
    void disable();  // and connect only when asked to
    void ask();      // for a connection now, whatever speaks against it

    void connected(const Moment& now);
    void ended(const ConnectionEnd& end, const Moment& now);
    // The network is back, or the machine has come to another one or to another user.
    void changed(const Moment& now);
    // A search for proxies has ended. The host that has answered it is the next one.
    void searched(const std::string& host);

    std::vector<std::string> hostsToAsk() const;  // in a search
    bool isEnabled() const { return m_isEnabled; }
    bool isConnected() const { return m_phase == Phase::Connected || m_phase == Phase::Leaving; }
    bool isIdle() const { return m_phase == Phase::Idle; }
    // Whether it would like to be connected.
    bool isInWant(const Moment& now) const;
    // The appliance of the present attempt or connection, or else of the last one.
    const std::string& host() const { return m_host; }
    // Whether the process before has started afresh, as it was off for long.
    bool hasKeptTurn() const { return m_active.hasKeptTurn() || m_passive.hasKeptTurn(); }

private:
    enum class Phase { Idle, Connecting, Connected, Leaving };

    bool isPassive() const;
    bool isNew() const { return m_settings.lastConnectedNode().empty(); }
    CClientConnector& policy() { return isPassive() ? m_passive : m_active; }
    int64_t checkInTime() const;

    Step search();
    bool isSearchQuicker() const;
    Step connect();
    void keepPlace(const Moment& now);
    int failuresOf(const Appliance& appliance) const;
    const Appliance& nextAppliance() const;  // there has to be one
    bool isAnotherNext() const;
    const Appliance* anotherAppliance() const;
    void sendOn(const Moment& now);

    HarlenClientSettings& m_settings;
    CClientConnector m_active;
    CClientConnector m_passive;

    std::vector<Appliance> m_appliances;
    std::string m_preferred;                // of them
    std::map<std::string, int> m_failures;  // by host, since the last connection

    Phase m_phase = Phase::Idle;
    std::string m_host;
    bool m_isEnabled = true;
    bool m_isAsked = false;
    bool m_isSearching = false;
    bool m_hasSearched = false;    // since the last connection
    bool m_isSentOn = false;       // by an appliance that has too many agents
    bool m_isCheckInOwed = false;  // before its time

    // Monotonic seconds
    int64_t m_lastContact;
    int64_t m_connectedAt = 0;
    int64_t m_leaveAt = never;
    std::map<std::string, int64_t> m_left;               // by host: when it sent the agent on
    std::optional<int64_t> m_shortConnection, m_change;  // the last that counted
};

}  // namespace harlen
