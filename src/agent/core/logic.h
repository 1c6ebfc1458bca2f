#pragma once

#include <memory>
#include <string>

#include "agent/common/logic_interface.h"
#include "agent/core/connection_plan.h"
#include "agent/core/last_contact.h"
#include "agent/core/proxy_search.h"
#include "agent/core/stats_exchange.h"
#include "agent/core/surroundings.h"
#include "agent/core/trouble.h"
#include "agent/session/protocol_thread.h"

namespace harlen {

// Keeps the agent's connection to its appliance, and does what the appliance says.
//
// An active agent stays connected. A passive one checks in once a day, and when the machine's
// network or user has changed; connection_plan.h decides when. Either goes on until it is disabled,
// or removed: by the appliance, by somebody at the machine, or because it hasn't been connected for
// half a year and can't be.
//
// How a removal comes about, by files. One that the agent decides on:
//
//     agent/session/client_handler   hears that the appliance wants it (eventUnharl)
//     logic                          passes that on, or finds that the agent has been off too long
//     harlen_client_direct           takes the state "uninstalled"
//     app/instance                   ends the agent with dharl::Uninstall, which
//     app/run                        catches; it starts the removal program
//     host/install/installer         finds that: deploy/setup.sh --remove
//
// One that somebody at the machine begins with that program:
//
//     deploy/setup.sh                runs harlen-client --farewell, and removes all when that ends
//     app/clients                    tells the agent to take its leave
//     app/instance                   starts its uninstallAction()
//     logic                          has the session tell the appliance, which lets the agent go;
//                                    without an appliance it goes after a few seconds
//
// It belongs to the service queue's thread, except what HarlenClientLogicInterface has.
class HarlenClientLogic final : public HarlenClientLogicInterface {
public:
    // Both have to outlive it.
    HarlenClientLogic(HarlenClientProcessInterface& process, HarlenClientSettings& settings);

    // To be called every three seconds, with the settings of that moment. Nothing connects before
    // the first time.
    void housekeeping(const HarlenClientSettings& now);

    bool isEnabled() const { return m_plan.isEnabled(); }
    void setEnabled();
    void setDisabled();
    static bool isEnableActionAvailable(const HarlenClientSettings& settings);
    static bool isUninstallActionAvailable(const HarlenClientSettings& settings);

    // For a passive agent. The process hears how it ended.
    void checkIn();
    // Removes the agent, but tells the appliance first if it can be reached.
    void externalRequestUnharl();
    // From then on it only waits for its removal, also after a restart.
    bool hasTakenLeave() const;

    bool isConnected() const { return m_plan.isConnected(); }
    HarlenClientProtocolThread& session() { return m_session; }
    StatsExchange& stats() { return m_stats; }

    HarlenClientProcessInterface& processInterface() override { return m_process; }
    HarlenClientSettings& settings() override { return m_settings; }

private:
    using CheckInResult = HarlenClientProcessInterface::CheckInResult;

    template <class Signal, class Slot>
    void listen(Signal& signal, Slot slot);

    void onConnectionStatusChanged(HarlenClientState state);
    void tellState(HarlenClientState state);
    void onConnectionEnded(const ConnectionEnd& end);
    void onAttemptFailed(const ConnectionEnd& end);
    void explainDelay();
    void onConfigChanged(const wire::HarlenClientConfig& config);
    void storeConfig(const wire::HarlenClientConfig& config);

    void makeSystemId();
    void keepContact();
    void lookAround(const HarlenClientSettings& now);
    void chooseAppliances(bool areNews);
    void proceed();

    void informServerOfRemoval();
    void unharl(const std::string& reason);
    void finishCheckIn(CheckInResult result);

    HarlenClientProcessInterface& m_process;
    HarlenClientSettings& m_settings;
    ConnectionPlan m_plan;
    Surroundings m_surroundings;
    ProxySearch m_proxySearch;
    LastContact m_lastContact;
    Trouble m_trouble;

    bool m_isChoiceOpen = false;  // among the appliances
    bool m_isCheckingIn = false;  // on request
    bool m_hasSystemId = false;
    bool m_isInformingServer = false;  // that the agent is to be removed

    std::unique_ptr<ev::Timer> m_heartbeatTimer;
    HarlenClientProtocolThread m_session;
    StatsExchange m_stats;
    signals::has_slots m_slots;  // last
};

}  // namespace harlen
