#pragma once

#include <atomic>
#include <chrono>
#include <map>
#include <string>

#include "agent/update/updater_client.h"
#include "socket/tcp_socket.h"

// The build that the appliance wants its agents to have.
struct WantedBuild {
    FennorVersion version;
    std::map<std::string, std::string> patches;  // revisions by platform
};

// How long the machine's start will go on. An installation would come in the way of what else
// begins then, but for that of an agent that a user has started.
std::chrono::seconds restOfStart();

// What the appliance says first on a connection that was made to upgrade.
WantedBuild readWantedBuild(CTCPSocket& socket);

// Asks the appliance for the installer of that build, and has the updater run it. Without an
// updater the appliance hears that the build is good. `isInstalling` becomes true as soon as it
// asks for an installer.
//
// Returns when there is nothing to install, or when the installer leaves the program running. When
// the new build takes its place the process ends in here. All else throws, for people to read.
void performAutoUpdateProtocol(CAutoUpdaterClient* updater, CTCPSocket& socket,
                               const WantedBuild& wanted, std::atomic<bool>& isInstalling);
