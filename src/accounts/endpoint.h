#pragma once

#include <memory>
#include <string>
#include <utility>

#include "accounts/info.h"
#include "host/wait.h"
#include "runtime/signals.h"

namespace netscan {

// One machine, and what there is to find on it.
//
//     Endpoint endpoint(".", cancel);
//     endpoint.eventInfo.connect(&slots, [](const auto& info) { show(info->name); });
//     endpoint.getInfo();
class Endpoint {
public:
    // Another thread may set the flag at any time. It has to outlive the object.
    Endpoint(std::string machineName, const host::AbortFlag& cancel)
        : m_machine(std::move(machineName)), m_cancel(cancel) {}

    // On the thread of getInfo().
    signals::signal<std::shared_ptr<const InfoBase>> eventInfo;

    // Finds the accounts that people have there. False when it was cancelled. What can't be read
    // of one account is only logged; std::system_error: there is nothing that can be read.
    bool getInfo(bool includeLocalGroups = false);

private:
    const std::string m_machine;
    const host::AbortFlag& m_cancel;
};

}  // namespace netscan
