#pragma once

#include <cstdint>

// What the thin protocol talks about: its message types and the values of its environment. The
// numbers are those of the wire. A peer may also send others.

// The group in the upper 12 bits, the number within it in the lower 20.
enum ThinMessageType : uint32_t {
#define THIN_MESSAGE_TYPE(id, name) name = id,
#include "thin/message_types.inc"
#undef THIN_MESSAGE_TYPE
};

enum ThinEnvironment : uint32_t {
#define THIN_ENVIRONMENT(id, name) name = id,
#define THIN_ENVIRONMENT_ALIAS(id, name) name = id,
#include "thin/environment.inc"
#undef THIN_ENVIRONMENT
#undef THIN_ENVIRONMENT_ALIAS
};

// For the log; "unknown" for others than those above.
const char* thinMessageTypeName(uint32_t type);
const char* thinEnvironmentName(uint32_t id);
