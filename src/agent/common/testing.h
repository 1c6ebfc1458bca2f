#pragma once

#include <chrono>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <string>
#include <utility>

#include "agent/common/logic_interface.h"
#include "config/ini_file_config_db.h"
#include "host/testing.h"
#include "runtime/testing.h"

namespace harlen {

// An agent without a will of its own, to test what stands between it and the appliance. Its
// settings, connections and service queue are real; what it is asked to do it only notes:
//
//     const host::TestHost machine;
//     harlen::TestAgent agent(machine);
//     agent.settings().setAuthKey("KEY");
//     ...
//     EXPECT_EQ(agent.next(), "aboutToUpgrade 22.3.1;r5;2024-01-02;");
class TestAgent : public HarlenClientLogicInterface, public HarlenClientProcessInterface {
public:
    explicit TestAgent(const host::TestHost& machine) : m_db(machine.path() + "settings.ini") {
        m_factory.setAllowAutoProxy(false);
    }
    virtual ~TestAgent() = default;

    // The next thing that it was asked. Waits for it; empty when none comes in time.
    std::string next(const host::Wait& wait = {std::chrono::minutes(1)}) {
        std::unique_lock lock(m_mutex);
        if (host::waitFor(m_noted, lock, wait, [this] { return !m_notes.empty(); }))
            return {};
        std::string note = std::move(m_notes.front());
        m_notes.pop_front();
        return note;
    }
    // For the test's own slots, too.
    void note(std::string what) {
        const std::lock_guard lock(m_mutex);
        m_notes.push_back(std::move(what));
        m_noted.notify_all();
    }

    // How it answers. Set it before other threads ask.
    bool isADrone = false;

    HarlenClientProcessInterface& processInterface() override { return *this; }
    HarlenClientSettings& settings() override { return m_settings; }

    CFennorConnectionFactory& connectionFactory() override { return m_factory; }
    TestContext& eventContext() override { return m_context; }
    bool isDrone() const override { return isADrone; }
    void updateHandedToDroneManager() override { note("updateHandedToDroneManager"); }
    void spawnSession(const wire::SpawnHarlenClientSupportSessionDetails& details) override {
        note("spawnSession " + *details.supportSessionKey);
    }
    void launchEndpointJob(const std::string& job) override { note("launchEndpointJob " + job); }
    void respawn() override { note("respawn"); }
    void unharl(const std::string& reason) override { note("unharl " + reason); }
    void aboutToUpgrade(const FennorVersion& version) override {
        note("aboutToUpgrade " + version.toString());
    }
    void terminateForUpgrade() override { note("terminateForUpgrade"); }
    void onCheckInFinished(CheckInResult result) override {
        note("onCheckInFinished " + std::to_string(int(result)));
    }
    void onConnectionStateChanged(HarlenClientState state) override {
        note("onConnectionStateChanged " + toString(state));
    }
    void onConfigApplied() override { note("onConfigApplied"); }

private:
    CINIFileConfigDB m_db;
    HarlenClientSettings m_settings{m_db};
    CFennorConnectionFactory m_factory{m_db, nullptr, 's'};

    std::mutex m_mutex;
    std::condition_variable m_noted;
    std::deque<std::string> m_notes;

    TestContext m_context;  // last: its thread may use all of the above
};

}  // namespace harlen
