#pragma once

#include <string>

#include "net/fennor_connection_factory.h"
#include "runtime/context.h"
#include "state/harlen_client_state.h"
#include "wire/fennor_version.h"
#include "wire/spawn_session_details.h"

namespace harlen {

// What the agent's logic and its session ask of the process that they run in.
//
// The logic calls on the service queue's thread. The session's thread calls connectionFactory(),
// eventContext() and launchEndpointJob(); that of an upgrade calls connectionFactory(), isDrone(),
// updateHandedToDroneManager(), aboutToUpgrade() and terminateForUpgrade().
class HarlenClientProcessInterface {
public:
    enum class CheckInResult {
        Succeeded = 1,
        Failed = 2,
        NowActive = 3,  // there is no need to check in any more
    };

    virtual CFennorConnectionFactory& connectionFactory() = 0;
    virtual ev::ContextInterface& eventContext() = 0;  // of the service queue

    // Whether the agent leaves its connection and its removal to this process.
    virtual bool skipsUserHousekeeping() const { return false; }

    // Whether somebody else keeps the agent running and up to date.
    virtual bool isDrone() const = 0;
    virtual void updateHandedToDroneManager() = 0;

    virtual void spawnSession(const wire::SpawnHarlenClientSupportSessionDetails& details) = 0;
    virtual void launchEndpointJob(const std::string& job) = 0;

    virtual void respawn() = 0;
    virtual void unharl(const std::string& reason) = 0;  // remove the agent from the machine
    virtual void aboutToUpgrade(const FennorVersion& version) = 0;
    virtual void terminateForUpgrade() = 0;  // may end the process, or throw

    virtual void onCheckInFinished(CheckInResult result) = 0;
    virtual void onConnectionStateChanged(HarlenClientState state) = 0;
    virtual void onConfigApplied() = 0;

protected:
    ~HarlenClientProcessInterface() = default;
};

}  // namespace harlen
