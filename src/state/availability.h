#pragma once

#include <cstdint>

// How an action or a control is offered to the user. Of several that apply the lowest counts.
enum class Availability : int32_t {
    Hidden,
    Disabled,
    Busy,  // shown, but of no use before the action has ended
    Enabled,
};
