#pragma once

#include <functional>
#include <stdexcept>
#include <string>

#include "config/config_db.h"
#include "platform/command_line_args.h"

namespace dharl {

// What an agent throws that wants to end for good: it is removed from the machine.
struct Uninstall : std::runtime_error {
    Uninstall(const std::string& reason, bool farewell)
        : std::runtime_error(reason), sendFarewell(farewell) {}

    bool sendFarewell;  // the removal program is to tell the service that it comes
};

// What one throws that wants to be started afresh.
struct Respawn : std::runtime_error {
    Respawn() : std::runtime_error("respawn") {}
};

}  // namespace dharl

// Runs the agent, as a service or in a process with its user interface, and returns the exit code.
//
// When the agent ends otherwise than it was told to, it is started again: a service by its
// supervisor, any other process by itself. For an hour after its removal it doesn't start at all,
// as the removal program may still be at work.
struct AgentModes {
    using Mode = std::function<int(AConfigDB& settings, AConfigDB& proxySettings)>;
    Mode service, full;
};
int run(const AgentModes& modes, const CCmdLineArgs& arguments = CCmdLineArgs::current());
