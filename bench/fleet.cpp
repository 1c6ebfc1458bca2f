// What an appliance has to bear when its whole fleet comes back: the days of so many agents' own
// connection plans, played in seconds.
//
//     fleet [AGENTS] [CONNECTIONS A SECOND]

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <queue>
#include <random>

#include "agent/core/cluster.h"
#include "agent/core/testing.h"

namespace {

using harlen::FleetAgent;
using Change = std::function<void(FleetAgent&)>;

constexpr int64_t minute = 60, hour = 3600, day = 24 * hour;

class Fleet {
public:
    Fleet(size_t size, uint64_t connectionsPerSecond) {
        for (size_t i = 0; i < size; ++i)
            m_members.push_back({std::make_unique<FleetAgent>(size, connectionsPerSecond)});
    }

    // Happens to each at a moment of its own, within so many seconds from now.
    void forAll(int64_t within, const Change& change) {
        m_changes.push_back(change);
        for (size_t i = 0; i < m_members.size(); ++i)
            m_events.push({m_now + random(within + 1), i, &m_changes.back()});
    }
    void setAway(int64_t seconds) { m_thereAt = m_now + seconds; }

    void pass(int64_t seconds) {
        const int64_t end = m_now + seconds;
        for (; !m_events.empty() && m_events.top().time < end; m_events.pop()) {
            const Event event = m_events.top();
            m_now = event.time;
            Member& member = m_members[event.member];
            member.agent->pass(m_now - std::exchange(member.time, m_now));
            if (event.change)
                (*event.change)(*member.agent);
            if (event.change || event.time == member.wakeUp)
                proceed(event.member);
        }
        m_now = end;
    }

    // Of the time since the last report.
    void report(const char* what) {
        int64_t most = 0, count = 0;
        for (const auto& [time, logIns] : m_logIns) {
            most = std::max(most, logIns);
            count += logIns;
        }
        const auto until = [&](int64_t part) {
            int64_t sum = 0;
            for (const auto& [time, logIns] : m_logIns) {
                if ((sum += logIns) * 100 >= count * part)
                    return time - std::max(m_begin, m_thereAt);
            }
            return int64_t(0);
        };
        std::printf("%-44s %7ld log-ins, %5ld in one second; half after %ld s, 99 %% after %ld s\n",
                    what, count, most, until(50), until(99));
        m_logIns.clear();
        m_begin = m_now;
    }

    int64_t random(int64_t end) { return int64_t(m_random() % uint64_t(end)); }

private:
    struct Member {
        std::unique_ptr<FleetAgent> agent;
        int64_t time = 0, wakeUp = 0;
    };
    struct Event {
        int64_t time;
        size_t member;
        const Change* change = nullptr;  // none: it wakes up

        // The first is the queue's top.
        bool operator<(const Event& other) const { return time > other.time; }
    };

    void proceed(size_t index) {
        Member& member = m_members[index];
        FleetAgent& agent = *member.agent;
        for (;;) {
            const FleetAgent::Step step = agent.next();
            if (step.kind == FleetAgent::Step::Wait) {
                if (step.until == harlen::ConnectionPlan::never)
                    return;
                member.wakeUp = m_now + std::max<int64_t>(step.until - agent.now.monotonic, 1);
                return m_events.push({member.wakeUp, index});
            }
            if (m_now < m_thereAt) {
                agent.plan().ended({}, agent.now);
                continue;
            }
            ++m_logIns[m_now];
            agent.logIn();
            if (agent.settings.connectionType() == HarlenClientConnectionType::Passive)
                agent.plan().ended({.isDone = true}, agent.now);
        }
    }

    std::mt19937_64 m_random;
    std::vector<Member> m_members;
    std::deque<Change> m_changes;
    std::priority_queue<Event> m_events;
    std::map<int64_t, int64_t> m_logIns;  // by time
    int64_t m_now = 0, m_begin = 0, m_thereAt = 0;
};

void start(FleetAgent& agent) {
    agent.start();
}

void loseConnection(FleetAgent& agent) {
    if (agent.plan().isConnected())
        agent.plan().ended({}, agent.now);
}

void playActive(size_t size, uint64_t rate) {
    Fleet fleet(size, rate);
    fleet.forAll(hour, start);
    fleet.pass(day);
    fleet.report("installed within an hour");

    const std::pair<const char*, int64_t> absences[] = {{"away for a second", 1},
                                                        {"away for a minute", minute},
                                                        {"away for an hour", hour},
                                                        {"away for ten hours", 10 * hour}};
    for (const auto& [what, duration] : absences) {
        fleet.setAway(duration);
        fleet.forAll(0, loseConnection);
        fleet.pass(day);
        fleet.report(what);
    }

    fleet.setAway(5 * minute);  // it starts anew twice
    fleet.forAll(0, loseConnection);
    fleet.pass(5 * minute + 30);
    fleet.setAway(2 * minute);
    fleet.forAll(0, loseConnection);
    fleet.pass(day);
    fleet.report("an upgrade of the appliance");

    fleet.forAll(minute, start);  // as fast as machines start
    fleet.pass(day);
    fleet.report("a power failure of the machines");
    fleet.setAway(5 * minute);
    fleet.forAll(minute, start);
    fleet.pass(day);
    fleet.report("one of all, the appliance five minutes later");

    const auto setNodes = [&](bool isThirdEnabled) {
        fleet.forAll(0, [=](FleetAgent& agent) {
            std::vector<RClusterNodeInfo> nodes;
            for (uint32_t id = 1; id <= 5; ++id)
                nodes.push_back(
                    {id, id != 3 || isThirdEnabled, "n" + std::to_string(id), 443, false, 0});
            agent.config.isClusteringSupported.set(true);
            agent.config.clusterNodes.set(nodes);
            agent.config.clusterNodesChooseMethod.set("random");
            agent.config.clusterNodesOptions.set({});
            harlen::storeCluster(agent.settings, agent.config);
            agent.appliances = harlen::drawAppliances(agent.settings, agent.plan().host());
            agent.plan().setAppliances(agent.appliances, agent.now);
        });
        fleet.pass(day);
    };
    setNodes(true);
    fleet.report("five nodes in place of one host");
    setNodes(false);
    fleet.report("one of them is switched off");
    setNodes(true);
    fleet.report("and on again");
}

void playPassive(size_t size, uint64_t rate) {
    Fleet fleet(size, rate);
    fleet.forAll(day, [](FleetAgent& agent) {
        agent.settings.setConnectionType(HarlenClientConnectionType::Passive);
        agent.start();
    });
    fleet.pass(2 * day);
    fleet.report("passive agents, installed within a day");
    fleet.setAway(hour);
    fleet.pass(day);
    fleet.report("the appliance is away for an hour");
    fleet.setAway(day);
    fleet.pass(3 * day);
    fleet.report("for a day");
    // Whoever has started looks around after 10 to 30 seconds, and takes that for a new network.
    fleet.forAll(minute + 20, [](FleetAgent& agent) {
        agent.start();
        agent.pass(10);
        agent.plan().changed(agent.now);
    });
    fleet.pass(day);
    fleet.report("a power failure of the machines");
}

}  // namespace

int main(int count, char** arguments) {
    const size_t size = count > 1 ? std::strtoul(arguments[1], nullptr, 10) : 50'000;
    const uint64_t rate = count > 2 ? std::strtoul(arguments[2], nullptr, 10) : 20;
    std::printf("%zu agents, %lu connections a second\n", size, rate);
    playActive(size, rate);
    playPassive(size, rate);
}
