#pragma once

#include <memory>
#include <string>

#include "agent/common/events.h"
#include "agent/common/logic_interface.h"
#include "runtime/clocks.h"
#include "runtime/thread.h"

namespace harlen {

// Upgrades the agent over a connection of its own, beside the session with the appliance. It
// begins at once and tells the hub how it goes: Running, then Completed or Failed, unless the new
// build takes the process's place first.
//
// To destroy it ends it, within a quarter second or so.
class HarlenClientUpgradeThread {
public:
    // The appliance names the protocol to connect with. With `reset` earlier attempts are forgotten
    // first. Logic and hub have to outlive this object.
    HarlenClientUpgradeThread(HarlenClientLogicInterface& logic, HarlenClientEvents& events,
                              const std::string& appChooserName, bool reset);

    bool isRunning() const { return m_thread.isRunning(); }
    // Whether it has had its time, so that another may take its place even while it runs.
    bool isStale() const;

private:
    void run();
    std::unique_ptr<CTCPSocket> connect() const;  // null when it failed

    HarlenClientLogicInterface& m_logic;
    HarlenClientEvents& m_events;
    const std::string m_appChooserName;
    const bool m_reset;
    const clocks::Seconds m_start;
    CThread m_thread;
};

}  // namespace harlen
