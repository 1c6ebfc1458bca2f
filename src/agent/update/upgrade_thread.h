#pragma once

#include <atomic>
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
// How an upgrade comes about, by files:
//
//     agent/session/client_handler   hears the appliance's order, and tells it how far we are
//     agent/session/protocol_thread  begins the upgrade, and refuses jobs while it installs
//     upgrade_thread                 connects; for a passive agent, once the machine has started
//     upgrade_protocol               asks which build is wanted, and for its installer unless the
//                                    machine has only just started
//     upgrade_logic                  whether that is another build than ours
//     updater_client                 which one is ours, and how soon we may try again
//     download, run_copy             store the installer where nobody else can change it
//     installation                   checks who has signed it, and runs it
//     harlen_updater_client          prepares the agent for that
//     app/instance                   ends the agent, unless the installer does
//     deploy/setup.sh                the installer: puts the new folder in the old one's place, and
//                                    takes that back when the new build doesn't reach its appliance
//
// To destroy it ends it, within a quarter second or so. The hub hears no more then.
class HarlenClientUpgradeThread {
public:
    // The appliance names the protocol to connect with. With `reset` earlier attempts are forgotten
    // first. Logic and hub have to outlive this object.
    HarlenClientUpgradeThread(HarlenClientLogicInterface& logic, HarlenClientEvents& events,
                              const std::string& appChooserName, bool reset);

    // From the request for an installer until it tells how that ended. At any other time, and when
    // it takes hours, another may take its place.
    bool isInstalling() const;
    bool isRunning() const { return m_thread.isRunning(); }

    // Call it when the agent is connected again: until then an address may come back, as with a
    // cable that was out. An installer that was still on its way to one that the machine has lost
    // won't come. Its upgrade ends, as if it hadn't been tried.
    void endIfCutOff();

private:
    void run();
    void upgradeOver(CTCPSocket& socket);
    void finish(HarlenClientUpgradeStatus status, const std::string& reason);
    std::unique_ptr<CTCPSocket> connect() const;  // null when it failed

    HarlenClientLogicInterface& m_logic;
    HarlenClientEvents& m_events;
    const std::string m_appChooserName;
    const bool m_reset;
    const clocks::Seconds m_start;
    std::weak_ptr<const CTCPSocket> m_socket;  // others may read it while it is installing
    host::AbortFlag m_isCutOff = false;
    std::atomic<bool> m_isInstalling = false;
    CThread m_thread;
};

}  // namespace harlen
