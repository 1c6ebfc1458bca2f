#pragma once

#include <cstdint>

// Kinds and states of an agent, with the numbers that the appliance knows them by. Others may come
// from there, too, and are kept as they are.

enum class HarlenClientType : int32_t {};

enum class HarlenClientInstallMode : int32_t {
    Unknown = 0,
    User = 1,
    Service = 2,
};

enum class HarlenClientConnectionType : int32_t {
    Active = 1,   // stays connected
    Passive = 2,  // connects now and then
};

enum class HarlenClientUnavailableReason : int32_t {
    None = 0,
    Disabled = 1,
};
