#pragma once

#include <string>

#include "agent/common/logic_interface.h"
#include "agent/languages/nls_context.h"
#include "wire/harlen_client_config.h"

namespace harlen {

// Gives the users of the machine the shortcuts of a callback button when the appliance wants them
// to have one, changes them with the button's profile, and takes them away again. What there is
// stands in the settings below "callback_button".
//
// It belongs to one thread.
class CallbackButtonDeployer {
public:
    // Both have to outlive it.
    CallbackButtonDeployer(HarlenClientLogicInterface& agent, NLSContext& nls);

    // Waits for the appliance's web side when the button is new. False when there is another one
    // than is wanted; what went wrong is logged.
    bool follow(const wire::HarlenClientConfig& config);

    // Removes what these settings say there is. Logs what goes wrong.
    static void undeployRaw(AConfigDB& settings);

private:
    struct Profile;

    Profile fetchDeploymentData(const std::string& id);
    void deploy(const std::string& id, int clock, const Profile& profile);

    HarlenClientLogicInterface& m_agent;
    NLSContext& m_nls;
};

// For when another version is installed: desktops may want more of an entry than earlier ones
// wrote.
void renew_callback_buttons();
// For when the agent is removed: no callback button stays behind.
void cleanup_callback_buttons();

}  // namespace harlen
