#pragma once

#include <string>

#include "dato/mo/record.h"
#include "wire/harlen_install_id.h"
#include "wire/quiet_mode.h"

namespace wire {

// A request of the appliance to start a support session on this machine.
class SpawnHarlenClientSupportSessionDetails
    : public dato::mo::Record<SpawnHarlenClientSupportSessionDetails, 1127> {
public:
    // The id 4 is gone.
    //
    // clang-format off
    //             name                     id  ordinal
    DATO_ATTRIBUTE(harlenInstallId,          1,  0, HarlenInstallId);
    DATO_ATTRIBUTE(supportSessionKey,        2,  1, std::string, .isSecret = true);
    DATO_ATTRIBUTE(quietUi,                  3,  2, QuietMode);
    // See SupportSessionStartInfo.
    DATO_ATTRIBUTE(supportSessionStartInfo,  5,  3, std::string, .isSecret = true);
    // clang-format on
};

}  // namespace wire
