#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "socket/manual_proxy_info.h"
#include "wire/quiet_mode.h"

enum class SupportSessionStartType : uint64_t {
    CallbackButtonQueue,
    SessionKey,
    RepList,
    IssueSubmission,
    Harlen,
    LocalVorla,
    RemoteVorla,
    ShellVorla,
    NetworkTunnel,
    RemoteRdp,
    LocalRdp,
    RemoteVnc,
    LocalVnc,
    Vpro,
    WebVorla,
};

// "session_key" and the like; none for a number that is no type. In a start information some names
// are shorter: expanding makes them whole again, and both leave other texts as they are.
std::optional<std::string> supportSessionStartTypeName(SupportSessionStartType type);
std::string abbreviateSupportSessionStartTypeName(const std::string& name);
std::string expandSupportSessionStartTypeName(const std::string& code);

// Tells the session client how its session was started and how to reach the appliance. It travels
// as one text, which holds the key and maybe a proxy's password: don't log it.
struct SupportSessionStartInfo {
    QuietMode quietMode;
    int headerNumber = 1;  // 0 to 9, for the session client
    std::string key;
    SupportSessionStartType startType = SupportSessionStartType::RepList;
    bool paFlag = false;
    bool cbFlag = false;
    ManualProxyInfo proxy;

    std::string encode() const;
    // None for a text that can't be read, which is logged.
    static std::optional<SupportSessionStartInfo> decode(std::string_view text);
};
