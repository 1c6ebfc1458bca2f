#pragma once

#include <atomic>

#include "agent/common/logic_interface.h"
#include "socket/tcp_socket.h"

namespace harlen {

// Asks the appliance, on a connection made for that, for the build that this agent should have, and
// installs it. With `reset` earlier attempts are forgotten first. `isInstalling` becomes true as
// soon as it asks for an installer.
//
// Returns when there is nothing to install, or when the installer leaves the agent running. When
// the new build takes its place the process ends in here. All else throws, for people to read.
void performUpgradeProtocol(CTCPSocket& socket, HarlenClientLogicInterface& logic, bool reset,
                            std::atomic<bool>& isInstalling);

}  // namespace harlen
