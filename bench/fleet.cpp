// What appliances have to bear from their agents, and how long these are away: days of so many
// agents' own connection plans, played in seconds.
//
//     fleet [WORDS]    only the companies whose names have these words

#include <algorithm>
#include <cstdio>
#include <deque>
#include <functional>
#include <map>
#include <queue>
#include <random>
#include <string>

#include "agent/core/testing.h"

namespace {

using harlen::FleetAgent;

// All times here are whole seconds of the played clock.
constexpr int64_t minute = 60, hour = 3600, day = 24 * hour;

// The companies below are written as bare lists of values, so the order of the fields matters, and
// a new one belongs at the end.
struct Company {
    const char* name;
    size_t machines;
    uint64_t logInsPerSecond;
    uint32_t nodes = 0;      // "n1:443" and so on; 0: there is but "site:443"
    uint64_t threshold = 0;  // how many agents each node wants at most; 0: as many as come
    bool isPassive = false;
    bool isFirstPreferred = false;  // of the nodes, as it is the nearest
};

// Good and Mad let agents log in, Busy and Dead end an attempt at once. Good alone counts as
// service.
enum class Health {
    Good,
    Busy,  // answers 503
    Dead,  // refuses connections
    // An attempt gets no answer, and the agent gives up after a minute.
    Mute,
    Mad,  // throws every agent out ten seconds after its log-in
};

struct Machine {
    Machine(size_t count, uint64_t logInsPerSecond) : agent(count, logInsPerSecond) {}

    FleetAgent agent;
    bool isOnline = true;  // in a network that leads to the appliances
    std::string onlyHost;  // that answers there; empty: all do
    std::string host;      // that it is connected to
    // `time` is how far the agent's own clock has been moved. The other two name the one event
    // that still counts: older ones in the queue are passed over if their time differs.
    int64_t time = 0, wakeUp = 0, patienceEnd = 0;
    // `lost` is the reading of `service()` when the connection ended, not a time of day. If that
    // was at 1000, the appliance is then down for 300 seconds and the log-in follows 20 seconds
    // after its return, `away` grows by 20, not by 320.
    int64_t lost = 0, away = 0;  // seconds in which it could have been connected
};

// What happens to a machine.
using Change = std::function<void(Machine&)>;

void start(Machine& machine) {
    machine.agent.start();
}

void breakOff(Machine& machine) {
    // An event may come when the agent has long been disconnected, and then must not end an
    // attempt that is under way.
    if (machine.agent.plan().isConnected())
        machine.agent.plan().ended({}, machine.agent.now);
}

void loseNetwork(Machine& machine) {
    machine.isOnline = false;
    breakOff(machine);
}

void joinForeignNetwork(Machine& machine) {
    // The agent learns of a new network, but `isOnline` stays false, so its attempts still fail.
    machine.agent.plan().changed(machine.agent.now);
}

void joinNetwork(Machine& machine) {
    machine.isOnline = true;
    machine.agent.plan().changed(machine.agent.now);
}

// Plays events in the order of their time. Changes and wake-ups wait in one queue, and `pass`
// moves the clock from one to the next, brings the machine's agent up to that moment and lets it
// act. What is requested between two calls of `pass` happens in the later one. Events and
// callbacks hold pointers into the object, so it must not be copied or moved.
class Fleet {
public:
    explicit Fleet(const Company& company) : m_company(company) {
        // Creates the host with good health. It stays beside the nodes, if there are some.
        m_hosts["site:443"];
        for (size_t i = 0; i < company.machines; ++i) {
            // A deque leaves its elements in place as it grows, which the reference in `search`
            // relies on.
            Machine& machine = m_machines.emplace_back(company.machines, company.logInsPerSecond);
            if (company.isPassive)
                machine.agent.settings.setConnectionType(HarlenClientConnectionType::Passive);
            machine.agent.search = [&](const auto& hosts) { return search(machine, hosts); };
        }
        switchOff(0);
    }

    // To so many machines one after the other, within so many seconds from now.
    void happen(Change change, size_t count, int64_t within) {
        // Events point to the change, so it is kept for the life of the fleet, in a deque, where
        // later additions don't move it.
        m_changes.push_back(std::move(change));
        count = std::min(count, m_machines.size());
        // Spreads the machines evenly: with 1000 in an hour, number 1 is due after 3 seconds and
        // number 999 after 3596. With `within` 0 all are due now, and with no machines nothing is
        // divided.
        for (size_t i = 0; i < count; ++i)
            m_events.push({m_now + int64_t(i) * within / int64_t(count), i, &m_changes.back()});
    }
    void happen(Change change, int64_t within = 0) {
        happen(std::move(change), m_machines.size(), within);
    }

    void set(const std::string& host, Health health) {
        // The service until now must be added up before the health changes, as `service()` judges
        // the whole time since `m_serviceStart` by the present health.
        m_service = service();
        m_serviceStart = m_now;
        m_hosts[host].health = health;
        if (health != Health::Good)
            happen([host](Machine& machine) {
                // The agents of this host are thrown out when the clock next moves. The lambda has
                // its own copy of the name, as the caller's may be gone by then.
                if (machine.host == host)
                    breakOff(machine);
            });
    }
    void set(Health health) {
        for (const auto& [name, host] : m_hosts)
            set(name, health);
    }
    void beAway(int64_t seconds, Health health = Health::Dead) {
        set(health);
        pass(seconds);
        set(Health::Good);
    }
    void beAway(const std::string& host, int64_t seconds) {
        set(host, Health::Dead);
        // Other hosts may be good meanwhile. Then the service goes on, and an agent without a
        // connection counts as away.
        pass(seconds);
        set(host, Health::Good);
    }

    // This node, and all others on.
    void switchOff(uint32_t node) {
        // Tells the agents nothing: they learn of it from `changeSetting` or at their next log-in.
        // The node's health stays too, so one that is switched off still answers. Ids begin at 1,
        // hence 0 switches all on.
        m_nodes.clear();
        for (uint32_t id = 1; id <= m_company.nodes; ++id) {
            m_nodes.push_back({id, id != node, "n" + std::to_string(id), 443, false, 0});
            // Adds the host if it is new, and leaves the health and the agents of a known one.
            m_hosts[nameOf(id)];
        }
    }
    static std::string nameOf(uint32_t node) { return "n" + std::to_string(node) + ":443"; }

    // All agents are told so, and how many they are.
    void changeSetting() {
        // The numbers of agents are copied now, so that all are told the same, whatever moves
        // while the events run. The list of nodes, however, is read when each event runs.
        happen([this, hosts = m_hosts](Machine& machine) {
            if (!machine.host.empty())
                prepareConfig(machine.agent, hosts.at(machine.host).agents).configure();
        });
    }
    // When one logs in, the appliance throws the others out.
    void giveAllTheSameKey() { m_isKeyShared = true; }

    void pass(int64_t seconds) {
        const int64_t end = m_now + seconds;
        // Events due exactly at `end` are left for the next call. An event is popped after its
        // round, so what is pushed meanwhile must not be earlier than `m_now`.
        for (; !m_events.empty() && m_events.top().time < end; m_events.pop()) {
            // A copy, as pushing further events can move the queue's memory.
            const Event event = m_events.top();
            m_now = event.time;
            Machine& machine = m_machines[event.machine];
            // A machine's clock stands still between its events and catches up here: last seen at
            // 100 and now at 160, its agent passes 60 seconds.
            machine.agent.pass(m_now - std::exchange(machine.time, m_now));
            if (event.change)
                (*event.change)(machine);
            // A wake-up counts only if it is the latest one planned. If a change at 100 leads to a
            // new plan for 130, the older event for 500 finds another `wakeUp` and does nothing.
            if (event.change || m_now == machine.wakeUp)
                proceed(event.machine);
        }
        m_now = end;
    }

    // An ordinary day begins.
    void settle() {
        set(Health::Good);
        switchOff(0);
        // Two days then pass, so that the log-ins of this start and their consequences are over
        // before the day that is measured.
        happen(start, m_company.isPassive ? day : hour);
        pass(2 * day);
        forget();
    }
    // Whatever was until now isn't reported.
    void forget() {
        m_logIns.clear();
        for (Machine& machine : m_machines) {
            machine.away = 0;
            // For those without a connection the count begins anew. For the others it does no
            // harm, as `proceed` sets `lost` again when their connection ends.
            machine.lost = service();
        }
    }
    void report(const char* what) {
        int64_t count = 0, most = 0, away = 0, longest = 0;
        const int64_t astray = std::ranges::count_if(
            m_machines, [this](const Machine& machine) { return isAstray(machine.host); });
        for (const auto& [time, logIns] : m_logIns) {
            // The log-ins are counted by second, so the highest count is the peak per second.
            most = std::max(most, logIns);
            count += logIns;
        }
        for (const Machine& machine : m_machines) {
            // Adds the absence that still lasts, which `logIn` would add only at the next log-in.
            const int64_t time =
                machine.away + (machine.host.empty() ? service() - machine.lost : 0);
            away += time;
            longest = std::max(longest, time);
        }
        std::printf("  %-58s %7ld %5ld", what, count, most);
        // Passive agents end their connection right after each log-in, so being away says nothing
        // about them.
        if (!m_company.isPassive)
            std::printf(" %6ld %6ld %6ld", away / int64_t(m_machines.size()), longest, astray);
        std::printf("\n");
    }

private:
    struct Host {
        Health health = Health::Good;
        // Raised in `logIn` and lowered in `proceed`, once that finds the connection ended.
        uint64_t agents = 0;
    };
    struct Event {
        int64_t time;
        size_t machine;
        const Change* change = nullptr;  // none: it wakes up

        // The first is the queue's top.
        bool operator<(const Event& other) const { return time > other.time; }
    };

    // For how long there has been an appliance.
    int64_t service() const {
        // One good host is enough. If all is good until 100, dead until 400 and good again, the
        // result at 450 is 100 + 50 = 150.
        const bool isThere = std::ranges::any_of(
            m_hosts, [](const auto& entry) { return entry.second.health == Health::Good; });
        return m_service + (isThere ? m_now - m_serviceStart : 0);
    }

    // Connected to a node, though there is a better one.
    bool isAstray(const std::string& host) const {
        const auto present = std::ranges::find(
            m_nodes, host, [](const RClusterNodeInfo& node) { return nameOf(node.nodeID); });
        // Not connected at all, or connected to the host that isn't a node.
        if (present == m_nodes.end())
            return false;
        const RClusterNodeInfo& first = m_nodes.front();
        // Either the node is switched off, or the preferred first one is on and in good health,
        // and the agent is elsewhere.
        return !present->isEnabled ||
               (m_company.isFirstPreferred && host != nameOf(first.nodeID) && first.isEnabled &&
                m_hosts.at(nameOf(first.nodeID)).health == Health::Good);
    }

    Health healthOf(const std::string& host, const Machine& machine) const {
        if (!machine.isOnline)
            return Health::Dead;
        // In an office that reaches one node, the others don't refuse, they are silent, which
        // costs the agent a minute per attempt.
        const bool isHidden = !machine.onlyHost.empty() && host != machine.onlyHost;
        return isHidden ? Health::Mute : m_hosts.at(host).health;
    }

    std::string search(const Machine& machine, std::vector<std::string> hosts) {
        // A busy or mad host stays in the list, since it does answer. The agent finds out the rest
        // when it connects.
        std::erase_if(hosts, [&](const std::string& host) {
            const Health health = healthOf(host, machine);
            return health == Health::Dead || health == Health::Mute;
        });
        if (hosts.empty())
            return "";
        return hosts[m_company.isFirstPreferred ? 0 : m_random() % hosts.size()];
    }

    // Asks the agent for its next step until it wants to wait. An attempt that fails at once leads
    // straight to the next question, without the clock moving.
    void proceed(size_t index) {
        Machine& machine = m_machines[index];
        for (;;) {
            const FleetAgent::Step step = machine.agent.next();
            // This is where the fleet notices that a connection has ended, whoever ended it. It
            // must come before a new attempt, or the old host would keep an agent too many.
            if (!machine.host.empty() && !machine.agent.plan().isConnected()) {
                --m_hosts[std::exchange(machine.host, {})].agents;
                machine.lost = service();
            }
            if (step.kind == FleetAgent::Step::Connect) {
                connect(index, step.host);
            } else if (step.until == harlen::ConnectionPlan::never) {
                // No event is queued, so this machine rests until a change reaches it.
                return;
            } else {
                // The agent's clock has its own zero, so only the distance is carried over: 130
                // when the agent has 100 means 30 seconds from now. At least one second keeps an
                // overdue step from being repeated forever at the same time.
                machine.wakeUp =
                    m_now + std::max<int64_t>(step.until - machine.agent.now.monotonic, 1);
                return m_events.push({machine.wakeUp, index});
            }
        }
    }
    void connect(size_t index, const std::string& name) {
        Machine& machine = m_machines[index];
        const Health health = healthOf(name, machine);
        if (health == Health::Mute) {
            // The agent isn't told anything yet. The event ends the attempt, unless a later
            // attempt has set another end by then.
            machine.patienceEnd = m_now + minute;
            m_events.push({machine.patienceEnd, index, &m_loseThePatience});
        } else if (health == Health::Good || health == Health::Mad) {
            ++m_logIns[m_now];
            logIn(index, m_hosts[name]);
            if (health == Health::Mad)
                m_events.push({m_now + 10, index, &m_breakOff});
        } else {
            // Tells the agent at once, and whether it was a 503 or a refusal, so that its plan can
            // treat these differently.
            machine.agent.plan().ended({.isBusy = health == Health::Busy}, machine.agent.now);
        }
    }
    void logIn(size_t index, Host& host) {
        Machine& machine = m_machines[index];
        machine.host = machine.agent.plan().host();
        // Only seconds with service since the connection was lost.
        machine.away += service() - machine.lost;
        // The number of agents that is told to this one already includes itself.
        prepareConfig(machine.agent, ++host.agents).logIn();
        // Already ended again. `host` is still set, and `proceed` clears it in its next round.
        if (m_company.isPassive)
            machine.agent.plan().ended({.isDone = true}, machine.agent.now);
        // The others are thrown out in this same second. Those without a connection ignore it.
        for (size_t other = 0; m_isKeyShared && other < m_machines.size(); ++other) {
            if (other != index)
                m_events.push({m_now, other, &m_breakOff});
        }
    }
    FleetAgent& prepareConfig(FleetAgent& agent, uint64_t agentsThere) {
        // Both callers come through here, so a log-in and a changed setting tell the agent the
        // same things.
        agent.config.isClusteringSupported.set(!m_nodes.empty());
        agent.config.clusterNodes.set(m_nodes);
        agent.config.clusterNodesChooseMethod.set("random");
        agent.config.clusterNodesOptions.set({});
        // Needs at least one node, so a company with a preferred one must have nodes.
        if (m_company.isFirstPreferred)
            agent.config.clusterPreferredNode.set(m_nodes.front());
        if (m_company.threshold) {
            agent.config.serverConnectionThreshold.set(m_company.threshold);
            agent.config.serverConnectionCount.set(agentsThere);
        }
        return agent;
    }

    const Company m_company;
    std::deque<Machine> m_machines;
    std::vector<RClusterNodeInfo> m_nodes;
    std::map<std::string, Host> m_hosts;
    bool m_isKeyShared = false;

    std::priority_queue<Event> m_events;
    std::deque<Change> m_changes;
    // Events hold its address, so it is a member and not a temporary made from the function.
    const Change m_breakOff = breakOff;
    const Change m_loseThePatience = [this](Machine& machine) {
        // Holds only for the attempt that set this end: not if the agent is idle or has logged in
        // meanwhile.
        if (machine.patienceEnd == m_now && !machine.agent.plan().isIdle() && machine.host.empty())
            machine.agent.plan().ended({}, machine.agent.now);
    };

    std::map<int64_t, int64_t> m_logIns;  // by time
    int64_t m_now = 0;
    // The seconds of service up to `m_serviceStart`, where the present health began.
    int64_t m_service = 0, m_serviceStart = 0;
    // Has the fixed seed of the standard, so its numbers are the same in each run.
    std::mt19937_64 m_random;
};

// A day may let time pass by itself. `main` adds another day and then reports what came since the
// last `forget`.
struct Day {
    const char* name;
    void (*play)(Fleet&);
};

// A laptop whose Wi-Fi comes after the agent, and the company's network a minute later.
void startLaptops(Fleet& fleet) {
    const size_t laptops = 1000;
    // Each of the three waves takes an hour, and they overlap: laptop 100 starts after 360
    // seconds, has Wi-Fi after 375 and the company's network after 435.
    fleet.happen(
        [](Machine& machine) {
            machine.isOnline = false;
            start(machine);
        },
        laptops, hour);
    fleet.pass(15);
    fleet.happen(joinForeignNetwork, laptops, hour);
    fleet.pass(minute);
    fleet.happen(joinNetwork, laptops, hour);
}

void closeLidsThreeTimes(Fleet& fleet) {
    for (int i = 0; i < 3; ++i) {
        // For the first laptop the lid closes at 0, 180 and 360 seconds and opens two minutes
        // later each time. The waves of the others overlap with these.
        fleet.happen(loseNetwork, 1000, hour);
        fleet.pass(2 * minute);
        fleet.happen(joinNetwork, 1000, hour);
        fleet.pass(minute);
    }
}

// Of an office that reaches only one of the nodes.
void cutFiveTimes(Fleet& fleet) {
    const size_t machines = 1000;
    const auto joinOffice = [](Machine& machine) {
        machine.onlyHost = "n3:443";
        breakOff(machine);
    };
    // The day that follows lets the office settle on the node that it can reach.
    fleet.happen(joinOffice, machines, 0);
    fleet.pass(day);
    for (int i = 0; i < 5; ++i) {
        fleet.pass(minute);
        // Comes before each cut, so the report has only the fifth one and what follows. The
        // earlier four are there for what the agents remember of them.
        fleet.forget();
        fleet.happen(breakOff, machines, 0);
    }
}

const std::vector<Day> ordinaryDays = {
    {"all machines start within a minute", [](Fleet& fleet) { fleet.happen(start, minute); }},
    {"so they do, and the appliance follows after five minutes",
     [](Fleet& fleet) {
         fleet.happen(start, minute);
         fleet.beAway(5 * minute);
     }},
    {"the appliance is away for a second", [](Fleet& fleet) { fleet.beAway(1); }},
    {"for 30 seconds", [](Fleet& fleet) { fleet.beAway(30); }},
    {"for a minute", [](Fleet& fleet) { fleet.beAway(minute); }},
    {"for an hour", [](Fleet& fleet) { fleet.beAway(hour); }},
    {"for ten hours", [](Fleet& fleet) { fleet.beAway(10 * hour); }},
    {"for five minutes, and soon for two more",
     [](Fleet& fleet) {
         // The second outage begins 30 seconds after the first has ended, when agents may still be
         // on their way back.
         fleet.beAway(5 * minute);
         fleet.pass(30);
         fleet.beAway(2 * minute);
     }},
    {"it answers 503 for five minutes",
     [](Fleet& fleet) { fleet.beAway(5 * minute, Health::Busy); }},
    {"for 20 minutes", [](Fleet& fleet) { fleet.beAway(20 * minute, Health::Busy); }},
    {"for five, and ten minutes later it restarts",
     [](Fleet& fleet) {
         fleet.beAway(5 * minute, Health::Busy);
         fleet.pass(10 * minute);
         fleet.beAway(30);
     }},
};

const std::vector<Day> daysOfNodes = {
    {"one dies", [](Fleet& fleet) { fleet.set("n1:443", Health::Dead); }},
    {"one falls silent", [](Fleet& fleet) { fleet.set("n1:443", Health::Mute); }},
    {"one answers 503", [](Fleet& fleet) { fleet.set("n1:443", Health::Busy); }},
    {"one is dead, and a setting changes",
     [](Fleet& fleet) {
         fleet.set("n1:443", Health::Dead);
         fleet.pass(day);
         // The death of the node was a day ago and is left out: only the effect of the setting is
         // reported.
         fleet.forget();
         fleet.changeSetting();
     }},
    {"it is back, and a setting changes",
     [](Fleet& fleet) {
         fleet.set("n1:443", Health::Dead);
         fleet.pass(day);
         // No time passes before the setting changes, so the node's return and the news reach the
         // agents together.
         fleet.set("n1:443", Health::Good);
         fleet.forget();
         fleet.changeSetting();
     }},
    {"one is silent, and 10000 machines start within an hour",
     [](Fleet& fleet) {
         fleet.set("n1:443", Health::Mute);
         fleet.pass(day);
         fleet.forget();
         // A company with fewer machines starts all that it has.
         fleet.happen(start, 10'000, hour);
     }},
    {"one is switched off",
     [](Fleet& fleet) {
         fleet.switchOff(1);
         // Without this, connected agents wouldn't hear that the node is off.
         fleet.changeSetting();
     }},
    {"and on again",
     [](Fleet& fleet) {
         fleet.switchOff(1);
         fleet.changeSetting();
         fleet.pass(day);
         fleet.forget();
         fleet.switchOff(0);
         fleet.changeSetting();
     }},
};

const std::vector<Day> daysOfTheirKeepers = {
    {"one restarts, and soon the next is switched off, then down",
     [](Fleet& fleet) {
         fleet.beAway("n1:443", 5 * minute);
         fleet.pass(10 * minute);
         fleet.switchOff(2);
         fleet.changeSetting();
         fleet.pass(hour);
         fleet.beAway("n2:443", hour);
     }},
    {"each is switched off, down, and on again",
     [](Fleet& fleet) {
         // Needs a company with at least two nodes.
         for (const uint32_t node : {1, 2}) {
             fleet.switchOff(node);
             fleet.changeSetting();
             fleet.pass(hour);
             fleet.beAway(Fleet::nameOf(node), 20 * minute);
             fleet.switchOff(0);
             fleet.changeSetting();
         }
     }},
    {"one restarts, and is switched off and on again",
     [](Fleet& fleet) {
         fleet.beAway("n1:443", 5 * minute);
         fleet.switchOff(1);
         fleet.changeSetting();
         fleet.pass(5 * minute);
         fleet.switchOff(0);
         fleet.changeSetting();
     }},
    {"one is switched off, and the others are away for 15 seconds",
     [](Fleet& fleet) {
         fleet.switchOff(2);
         fleet.changeSetting();
         fleet.pass(day);
         fleet.forget();
         fleet.set(Health::Dead);
         // The node that is switched off is now the only host that answers, and its own agents
         // have been thrown out as well. The service goes on, so all who don't find it count as
         // away.
         fleet.set("n2:443", Health::Good);
         fleet.pass(15);
         fleet.set(Health::Good);
     }},
    {"one is switched off and down, and 1000 laptops start",
     [](Fleet& fleet) {
         fleet.switchOff(2);
         fleet.changeSetting();
         fleet.pass(hour);
         fleet.set("n2:443", Health::Dead);
         fleet.pass(day);
         // What is reported is the laptops' start alone, with one node both switched off and dead.
         fleet.forget();
         startLaptops(fleet);
     }},
    {"one throws everybody out", [](Fleet& fleet) { fleet.set("n1:443", Health::Mad); }},
};

// The groups of days are played one after the other on the same fleet. Of the thresholds, 12000
// for each of five nodes makes room for 60000 agents, and for 48000 of the 50000 when one node is
// dead.
const struct {
    Company company;
    std::vector<std::vector<Day>> days;
} plays[] = {
    {{"small company", 12, 300}, {ordinaryDays}},
    {{"small company, two nodes", 12, 300, 2}, {ordinaryDays, daysOfNodes, daysOfTheirKeepers}},
    {{"medium company, the first of two nodes is nearer", 500, 300, 2, 0, false, true},
     {daysOfTheirKeepers}},
    {{"medium company, the first of three nodes is nearer", 500, 300, 3, 0, false, true},
     {daysOfTheirKeepers}},
    {{"two machines with one key", 2, 300},
     {{{"they log in all day",
        [](Fleet& fleet) {
            // Stays so for the life of the fleet, which has just this one day.
            fleet.giveAllTheSameKey();
            fleet.happen(start);
        }}}}},
    {{"large company", 50'000, 20}, {ordinaryDays}},
    {{"large company, two nodes", 50'000, 20, 2, 30'000},
     {ordinaryDays, daysOfNodes, daysOfTheirKeepers}},
    {{"large company, the first of two nodes is nearer", 50'000, 20, 2, 0, false, true},
     {daysOfTheirKeepers}},
    {{"large company, five nodes", 50'000, 20, 5, 12'000}, {daysOfNodes}},
    {{"an office of a large company, one of three nodes in reach", 50'000, 20, 3},
     {{{"its router cuts all connections for the fifth time", cutFiveTimes}}}},
    {{"laptops of a large company", 50'000, 20},
     {{{"1000 start", startLaptops}, {"1000 are closed three times", closeLidsThreeTimes}}}},
    {{"passive agents of a large company", 50'000, 20, 0, 0, true}, {ordinaryDays}},
};

}  // namespace

int main(int count, char** arguments) {
    const std::string words = count > 1 ? arguments[1] : "";
    std::printf("%68s %5s %6s %6s %6s\n", "log-ins", "max/s", "away", "max", "astray");
    for (const auto& [company, groups] : plays) {
        // The words are looked for as one piece, in the same case: `small` plays two companies.
        if (std::string(company.name).find(words) == std::string::npos)
            continue;
        std::printf("%s: %zu agents\n", company.name, company.machines);
        // One fleet plays all days of a company, so agents bring their past along, and `settle`
        // must come before each day to heal the hosts and clear the counts.
        Fleet fleet(company);
        for (const std::vector<Day>& days : groups) {
            for (const Day& one : days) {
                fleet.settle();
                one.play(fleet);
                fleet.pass(day);
                fleet.report(one.name);
            }
        }
    }
}
