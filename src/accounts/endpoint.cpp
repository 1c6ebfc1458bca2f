#include "accounts/endpoint.h"

#include <optional>
#include <system_error>

#include "accounts/machine_local_user.h"
#include "accounts/netscan_error.h"
#include "log/log.h"

namespace netscan {

bool Endpoint::getInfo(bool includeLocalGroups) try {
    TRACE(NETSCAN, DBG1, "netscan::Endpoint::getInfo");
    bool isAnyFound = false;
    std::optional<std::system_error> failure;
    const bool isComplete =
        MachineLocalUser(m_machine, includeLocalGroups)
            .forEach(
                [&](MachineLocalUserInfo&& user) {
                    isAnyFound = true;
                    eventInfo.emit(std::make_shared<MachineLocalUserInfo>(std::move(user)));
                    return true;
                },
                [&](std::system_error&& error) {
                    LOGF(NETSCAN, ERROR, " - Error(%s): 0x%x - %s -> %s", m_machine.c_str(),
                         unsigned(error.code().value()), error.code().message().c_str(),
                         error.what());
                    failure = std::move(error);
                    return failure->code().value() != OperationCanceled;
                },
                [this] { return bool(m_cancel); });
    // Without the rights to read any account there seem to be none.
    if (isComplete && !isAnyFound && failure)
        throw *std::move(failure);
    return isComplete;
} catch (const std::system_error& error) {
    LOGF(NETSCAN, ERROR, "netscan::Endpoint::getInfo: Exception - Error(%s): 0x%x -> %s",
         m_machine.c_str(), unsigned(error.code().value()), error.what());
    throw;
}

}  // namespace netscan
