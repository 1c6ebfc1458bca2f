#pragma once

#include <string>

#include "dato/ar/archiver.h"
#include "dato/ar/unarchiver.h"
#include "log/log.h"

// How the agent stands to its appliance.
enum class HarlenClientState {
    Disconnected,
    Connecting,
    Connected,
    Uninstalled,
};

// The word that settings hold, in lower case; the log begins it with a capital.
std::string toString(HarlenClientState state);
tavlopp_ostream& operator<<(tavlopp_ostream& line, HarlenClientState state);

dato::ar::Archiver& operator<<(dato::ar::Archiver& out, HarlenClientState state);
// Throws UnarchiveError for a number that is no state.
dato::ar::Unarchiver& operator>>(dato::ar::Unarchiver& in, HarlenClientState& state);
