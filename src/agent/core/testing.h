#pragma once

#include <algorithm>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "agent/core/cluster.h"

namespace harlen {

// Settings in memory.
class MemoryStore : public AConfigDB {
public:
    std::unique_ptr<AConfigDB> openSection(std::string_view name) override {
        return std::unique_ptr<AConfigDB>(new MemoryStore(m_values, joinSections(m_section, name)));
    }
    void deleteValue(std::string_view key, std::string_view section) override {
        m_values->erase(nameOf(key, section));
    }
    void deleteSection(std::string_view) override {}
    std::vector<std::string> listKeys(std::string_view) override { return {}; }
    std::vector<std::string> listSections(std::string_view) override { return {}; }
    std::optional<StoredValue> getStored(std::string_view key, std::string_view section) override {
        const auto found = m_values->find(nameOf(key, section));
        return found == m_values->end() ? std::nullopt : std::optional(StoredValue{found->second});
    }
    bool setStored(std::string_view key, std::string_view section,
                   const StoredValue& value) override {
        (*m_values)[nameOf(key, section)] = value.text;
        return true;
    }

    MemoryStore() : MemoryStore(std::make_shared<Values>(), {}) {}

private:
    using Values = std::map<std::string, std::string>;

    MemoryStore(std::shared_ptr<Values> values, std::string section)
        : m_values(std::move(values)), m_section(std::move(section)) {}

    std::string nameOf(std::string_view key, std::string_view section) const {
        return joinSections(joinSections(m_section, section), key);
    }

    const std::shared_ptr<Values> m_values;
    const std::string m_section;
};

// One agent of many, which lives as fast as a test wants.
//
//     FleetAgent agent(50'000, 20);  // there are so many, and so many connections a second
//     agent.connect();
//     agent.pass(3600);
//     agent.plan().ended({}, agent.now);
//     EXPECT_LE(agent.untilNextAttempt(), 50);
class FleetAgent {
public:
    using Step = ConnectionPlan::Step;

    explicit FleetAgent(uint64_t count, uint64_t connectionsPerSecond) {
        config.totalHarlenClientCount.set(count);
        config.activeHarlenClientCount.set(count);
        config.serverConnectionsPerSecond.set(connectionsPerSecond);
        config.minimumReconnectDelay.set(1);
        config.droneRespawnInterval.set(60);
        config.proxyDetectInterval.set(1440);
    }

    ConnectionPlan& plan() {
        if (!m_plan)
            start();
        return *m_plan;
    }
    void start() {
        if (!settings.clusterNodes().empty())
            appliances = drawAppliances(settings).appliances;
        m_plan.emplace(settings, now);
        m_plan->setAppliances(appliances, now);
    }

    void pass(int64_t seconds) {
        now.wall += seconds;
        now.monotonic += seconds;
    }
    // What to do at this moment, but for what goes on in the agent itself.
    Step next() {
        for (;;) {
            const Step step = plan().next(now);
            if (step.kind == Step::Leave)
                plan().ended({.isDone = true}, now);
            else if (step.kind == Step::DetectProxy)
                plan().searched(search(plan().hostsToAsk()));
            else if (step.kind == Step::Respawn)
                start();
            else
                return step;
        }
    }
    // Lets that time pass.
    int64_t untilNextAttempt() {
        const int64_t begin = now.monotonic;
        for (;;) {
            const Step step = next();
            if (step.kind == Step::Connect)
                return now.monotonic - begin;
            if (step.until == ConnectionPlan::never)
                return ConnectionPlan::never;
            pass(std::max<int64_t>(step.until - now.monotonic, 1));
        }
    }

    // Lets the time pass until its next turn, which is at random since the last log-in. What it
    // would do before that is left undone.
    int64_t untilItsTurn() {
        CClientConnector policy(store, plan().isPassive() ? "PassiveReconnect" : "ActiveReconnect",
                                now);
        const int64_t wait = policy.untilTurn(now);
        pass(wait);
        return wait;
    }

    // The appliance lets it in.
    void logIn() {
        settings.setOnlineHeartbeat(now.wall);
        settings.setLastConnectedNode(plan().host());
        plan().connected(now);
        configure();
    }
    void configure() {
        if (storeCluster(settings, config)) {
            appliances = drawAppliances(settings, plan().host()).appliances;
            plan().setAppliances(appliances, now);
        }
        plan().configure(config, now);
    }
    void connect() {
        untilNextAttempt();
        logIn();
    }

    ConnectionPlan::Moment now{.wall = 1'000'000'000, .monotonic = 100'000};
    std::vector<Appliance> appliances{{"site:443", Appliance::SiteHost}};
    // Which of the hosts is the first to answer. Empty: none does.
    std::function<std::string(const std::vector<std::string>&)> search = [](const auto&) {
        return std::string();
    };
    wire::HarlenClientConfig config;
    MemoryStore store;
    HarlenClientSettings settings{store};

private:
    std::optional<ConnectionPlan> m_plan;
};

}  // namespace harlen
