#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "socket/manual_proxy_info.h"

// What a newly deployed agent needs for its first connection.
struct HarlenClientDeployInfo {
    std::string authKey;
    int maxOfflineDays = 180;
    ManualProxyInfo proxy;
};

// Reads the deployment parameter "key_info", which nobody may log. None for a text that can't be
// read, which is logged.
std::optional<HarlenClientDeployInfo> decodeDeployTimeInfo(std::string_view text);
