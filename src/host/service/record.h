#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "host/service/service.h"

// Services as they are registered: a file each in the host root. For src/host/service only.
namespace host {

struct ServiceRecord {
    ServiceSettings settings;
    bool isDeleted = false;  // and waits for its end
};

std::vector<std::string> recordedServices();
Result<ServiceRecord> readRecord(std::string_view name);  // ServiceUnknown

// Hands over the record, or nothing when there is none, and stores what it has become, unless
// `change` fails. Keeps others out meanwhile.
ErrorCode changeRecord(std::string_view name,
                       const std::function<ErrorCode(std::optional<ServiceRecord>&)>& change);

// The end of a deleted service.
ErrorCode forgetIfDeleted(std::string_view name);

}  // namespace host
