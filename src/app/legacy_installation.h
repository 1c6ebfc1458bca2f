#pragma once

#include "platform/command_line_args.h"
#include "platform/dir.h"
#include "runtime/context.h"
#include "wire/fennor_version.h"

// The way from the client before 24.3.1, which had an installer of its own and kept its settings in
// its folder, and the way back.

// Takes over the settings of the installation that "--nsis-upgrade FOLDER" names.
void upgrade_from_nsis(const CCmdLineArgs& arguments = CCmdLineArgs::current());

// Removes that installation. Links start sessions with this program from then on.
void uninstall_nsis(const CDir& legacyFolder);

// For the agent when it upgrades. Before a version of the old client it gives that its settings
// back; afterwards this one has to go, and the second function sees to that by throwing, here and
// on the service's queue.
void installer_about_to_upgrade(const FennorVersion& version);
void installer_terminate_for_upgrade(ev::ContextInterface& service);
