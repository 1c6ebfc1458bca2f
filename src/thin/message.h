#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "thin/vocabulary.h"

// One message of the thin protocol. On the wire a short header stands before its payload.
struct ThinProtocolMessage {
    uint32_t type = 0;         // a ThinMessageType, or one that only the peer knows
    uint32_t flags = 0;        // the number of a request, or of the one that a thinResponse answers
    uint32_t extra = 0;        // in a thinResponse only
    std::string payload = {};  // less than 4 GiB
    std::string more = {};     // what a newer peer's header says besides; it isn't sent

    const char* typeName() const { return thinMessageTypeName(type); }
    std::string packHeader() const;
};

enum class Deframed { Complete, Incomplete, Malformed };

// Takes the first message off received bytes. Unless it is complete, the bytes stay and the message
// is empty. A payload of more than 64 MiB is refused.
Deframed deframe(std::string_view& bytes, ThinProtocolMessage& message);
