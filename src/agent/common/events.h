#pragma once

#include <string>

#include "runtime/signals.h"
#include "state/harlen_client_state.h"
#include "wire/harlen_client.h"
#include "wire/harlen_client_config.h"
#include "wire/spawn_session_details.h"

namespace harlen {

// Numbers that the appliance is told.
enum class HarlenClientUpgradeStatus : int {
    None = 1,
    Running = 2,
    Completed = 3,
    Failed = 4,
};

// How an attempt to connect has ended, or the connection that came of it.
struct ConnectionEnd {
    // An attempt
    bool isBusy = false;     // the appliance has too much to do
    bool isRefused = false;  // it knows no agent with this key
    bool isDateWrong = false;
    std::string trouble = {};  // why there is no connection, in words

    // A connection
    bool isDone = false;            // nobody has cut it: the agent has left
    bool hasMoved = false;          // the machine has, to another network
    bool wasUseless = false;        // the appliance is to be tried last
    bool isAnotherWayNext = false;  // so the next attempt at it takes another one
};

// Where the session with the appliance and the agent's logic meet, each on a thread of its own.
//
// Whoever listens on another thread connects with a delegator; the logic does so with
// Delivery::AlwaysQueued.
struct HarlenClientEvents {
    using StatsSelection = dato::mo::AttributeSet<wire::HarlenClient>;

    // From the session, on its thread:
    signals::signal<HarlenClientState> eventConnectionState;  // Connecting or Connected
    signals::signal<ConnectionEnd> eventConnectionEnded;
    signals::signal<std::string> eventUnharl;  // remove the agent
    signals::signal<StatsSelection> eventStatsRequested;
    signals::signal<wire::HarlenClientConfig> eventConfigChanged;
    signals::signal<wire::SpawnHarlenClientSupportSessionDetails> eventSpawnSession;
    signals::signal<std::string, bool> eventUpgradeRequested;  // protocol; forget earlier attempts
    signals::signal<std::string> eventEndpointJob;             // JSON

    // From the upgrade, on a new thread each time, with the reason of a failure:
    signals::signal<HarlenClientUpgradeStatus, std::string> eventUpgradeStatus;

    // To the session, on the thread of whoever asks:
    signals::signal<wire::HarlenClient, StatsSelection> eventUploadStats;
    signals::signal<> eventDisconnect;
    signals::signal<> eventUnharlToServer;  // tell the appliance that the agent is being removed
};

}  // namespace harlen
