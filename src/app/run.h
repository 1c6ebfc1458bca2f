#pragma once

#include <functional>
#include <string>

#include "config/config_db.h"
#include "platform/command_line_args.h"

namespace dharl {

// What an agent throws that wants to end for good: it is removed from the machine. Like
// ev::ExitException it has no base class, and so has the next one.
struct Uninstall {
    std::string reason;
    bool sendFarewell;  // the removal program is to tell the service that it comes
};

// What one throws that wants to be started afresh.
struct Respawn {};

}  // namespace dharl

// What the agent is when it runs: a service, or a process that has its user interface, too. The
// first store holds its settings, the second those of its connections.
struct AgentModes {
    using Mode = std::function<int(AConfigDB& settings, AConfigDB& proxySettings)>;
    Mode service, full;
};

// Runs the agent in the mode that the arguments name and returns the exit code.
//
// When the agent fails or wants to be respawned it is started again: a service by its supervisor,
// any other process by itself. For an hour after its removal it doesn't start at all, as the
// removal program may still be at work, and one that finds another at work with its data ends
// with 31.
int run(const AgentModes& modes, const CCmdLineArgs& arguments = CCmdLineArgs::current());

// Whether there is one at work with the data of this installation.
bool isAgentRunning();
