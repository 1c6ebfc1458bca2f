#pragma once

#include <cstdint>
#include <limits>
#include <map>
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
// An active agent that loses its appliance is back within seconds. When two attempts have failed,
// or when it is thrown out again and again, it waits for its turn (client_connector.h). Wherever
// else it goes, it is back at once if nobody lets it in there. A passive one comes at its interval,
// and sooner when there is a reason.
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

    // There is news of the appliances: these it may go to, the best first. An active agent that is
    // connected to another one moves to the first node that is on, but not with all others at once.
    void setAppliances(std::vector<Appliance> appliances, const Moment& now);
    // An appliance that has too many agents tells them so, and the surplus goes to others in turn.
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
    bool isPassive() const;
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

    // How an appliance has treated the agent, and when, in monotonic seconds. 0: never.
    struct Record {
        int64_t useless = 0;  // it failed or sent the agent on, and hasn't let it in since then
        int64_t failed = 0;   // since any appliance has let the agent in
        bool isBusy = false;  // likewise
    };

    bool isNew() const { return m_settings.lastConnectedNode().empty(); }
    CClientConnector& policy() { return isPassive() ? m_passive : m_active; }
    int64_t checkInTime() const;

    Step search();
    bool isSearchQuicker() const;
    Step connect();
    Step leave(const Moment& now);
    void keepPlace(const Moment& now);

    Record recordOf(const std::string& host) const;
    const Appliance& nextAppliance() const;  // there has to be one
    bool isAnotherNext() const;
    const Appliance* anotherAppliance(const Moment& now) const;
    bool isHomeOpen() const;
    void noteFailure(const Moment& now);
    void planAfterFailure(const ConnectionEnd& end, const Moment& now);
    void tryOthersFirst();

    HarlenClientSettings& m_settings;
    CClientConnector m_active;
    CClientConnector m_passive;

    std::vector<Appliance> m_appliances;
    std::map<std::string, Record> m_records;  // by host
    std::string m_home;                       // that let the agent in last
    std::string m_preferred;                  // where it belongs now

    Phase m_phase = Phase::Idle;
    std::string m_host;
    bool m_isEnabled = true;
    bool m_isAsked = false;
    bool m_isSearching = false;
    bool m_hasSearched = false;    // since the last connection, or had better not
    bool m_isCheckInOwed = false;  // before its time
    bool m_isClashTold = false;    // to the log: another machine may have the same key
    int m_quickTries;              // that may follow when the next attempts fail

    // Monotonic seconds
    int64_t m_letIn = 0;  // by m_home
    int64_t m_lastContact;
    int64_t m_moveAt = never;    // to a better appliance
    int64_t m_sentOnAt = never;  // to another, as this one has too many
    std::vector<int64_t> m_shortConnections, m_changes, m_quickMoves;  // the last that counted
};

}  // namespace harlen
