#pragma once

#include <string>

#include "agent/common/events.h"
#include "agent/common/logic_interface.h"
#include "agent/start/nls_context.h"
#include "runtime/signals.h"

namespace harlen {

// Gives the users of the machine the shortcuts of a callback button when the appliance wants them
// to have one, changes them with the button's profile, and takes them away again. What there is
// stands in the settings below "callback_button".
//
// It works on the session's thread, which waits for the appliance's web side meanwhile.
class CallbackButtonDeployer {
public:
    // All of them have to outlive it. Make it before the session starts.
    CallbackButtonDeployer(HarlenClientLogicInterface& agent, HarlenClientEvents& events,
                           NLSContext& nls);
    ~CallbackButtonDeployer() { m_isEnding = true; }

    // Removes what these settings say there is. Logs what goes wrong.
    static void undeployRaw(AConfigDB& settings);

private:
    struct Profile;

    void onConfigChanged(const wire::HarlenClientConfig& config);
    Profile fetchDeploymentData(const std::string& id);
    void deploy(const std::string& id, int clock, const Profile& profile);

    HarlenClientLogicInterface& m_agent;
    NLSContext& m_nls;
    host::AbortFlag m_isEnding = false;
    signals::has_slots m_slots;  // last
};

// For when the agent is removed: no callback button stays behind.
void cleanup_callback_buttons();

}  // namespace harlen
