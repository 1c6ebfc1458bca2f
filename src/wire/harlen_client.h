#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/environment.h"
#include "socket/manual_proxy_info.h"
#include "socket/network_interface.h"
#include "wire/fennor_version.h"
#include "wire/harlen_client_types.h"
#include "wire/harlen_install_id.h"
#include "wire/quiet_mode.h"
#include "wire/vorla_item.h"

namespace wire {

using NetworkInterfaces = std::vector<net::NetworkInterface>;

}  // namespace wire

// The longer list is the greater one.
template <>
inline constexpr auto dato::mo::orderOf<wire::NetworkInterfaces> =
    [](const wire::NetworkInterfaces& list) { return list.size(); };

namespace wire {

// The record of an endpoint: a machine with an agent on it. The agent reports some of it, such as
// the machine's name, disks and proxy; the rest is known to the appliance alone.
class HarlenClient : public dato::mo::Record<HarlenClient, 1151, VorlaItem> {
public:
    HarlenClient();
    HarlenClient(const HarlenClient&);
    HarlenClient& operator=(const HarlenClient&);
    ~HarlenClient() override;

    // What the agent is to report needs a key in agent/archive/archivers.cpp, too, without which it
    // is never sent, and its reading in agent/endpoint/stats.cpp. The appliance of the tests knows
    // it by tests/appliance/records.py.
    //
    // The ids 13, 101 and 102 are gone: programs of other versions know them.
    //
    // clang-format off
    //             name                           id  ordinal
    DATO_ATTRIBUTE(harlenClientType,               1, 20, HarlenClientType, .initial = 1);
    DATO_ATTRIBUTE(fennorVersion,                  2, 21, FennorVersion);
    DATO_ATTRIBUTE(needsUpdate,                    3, 22, bool);
    DATO_ATTRIBUTE(installMode,                    4, 23, HarlenClientInstallMode);
    DATO_ATTRIBUTE(installId,                      5, 24, HarlenInstallId);
    DATO_ATTRIBUTE(isQuiet,                        6, 25, QuietMode);
    DATO_ATTRIBUTE(callbackButtonProfileId,      114, 26, int);
    DATO_ATTRIBUTE(callbackButtonDirectQueueId,  115, 27, std::string, .maxSize = 64);
    DATO_ATTRIBUTE(configuredConnectionType,       7, 28, HarlenClientConnectionType, .initial = 1);
    DATO_ATTRIBUTE(currentConnectionType,          8, 29, HarlenClientConnectionType, .initial = 1);
    DATO_ATTRIBUTE(supportsPassiveConnections,     9, 30, bool, .initial = true);
    DATO_ATTRIBUTE(lastConnectTimestamp,          10, 31, clocks::Seconds);
    DATO_ATTRIBUTE(lastDisconnectTimestamp,       11, 32, clocks::Seconds);
    DATO_ATTRIBUTE(nextCheckInTimestamp,          12, 33, clocks::Seconds);
    DATO_ATTRIBUTE(fqdn,                          14, 34, std::string, .maxSize = 128);
    DATO_ATTRIBUTE(unavailableReason,             15, 35, HarlenClientUnavailableReason);
    DATO_ATTRIBUTE(thumbnail,                     16, 36, std::string, .maxSize = 8192);
    DATO_ATTRIBUTE(operatingSystem,               17, 37, std::string, .maxSize = 128);
    DATO_ATTRIBUTE(operatingSystemType,           18, 38, CEnvironment::OSTypeValue);
    DATO_ATTRIBUTE(isHeadless,                   113, 39, bool);
    DATO_ATTRIBUTE(networkInterfaces,             19, 40, NetworkInterfaces, .maxSize = 32);
    DATO_ATTRIBUTE(publicIP,                      20, 41, std::vector<uint8_t>, .maxSize = 64);
    DATO_ATTRIBUTE(privateIP,                     21, 42, std::vector<uint8_t>, .maxSize = 64);
    DATO_ATTRIBUTE(consoleUser,                   22, 43, std::string, .maxSize = 128);
    DATO_ATTRIBUTE(CPU,                           23, 44, std::string, .maxSize = 64);  // "37%"
    DATO_ATTRIBUTE(disk,                          24, 45, TextMap, .maxSize = 64);  // used percent
    DATO_ATTRIBUTE(uptime,                        25, 46, int64_t);  // seconds
    DATO_ATTRIBUTE(domain,                        26, 47, std::string, .maxSize = 64);
    DATO_ATTRIBUTE(workgroup,                     27, 48, std::string, .maxSize = 64);
    DATO_ATTRIBUTE(deploymentExpirationTimestamp, 28, 49, clocks::Seconds);
    DATO_ATTRIBUTE(expirationTimestamp,           29, 50, clocks::Seconds);
    DATO_ATTRIBUTE(maxOfflineSecs,                30, 51, int);
    DATO_ATTRIBUTE(uniqueId,                      31, 52, CGuid);
    DATO_ATTRIBUTE(supportsAccountDiscovery,      32, 53, bool);
    DATO_ATTRIBUTE(description,                   33, 54, std::string);
    DATO_ATTRIBUTE(isDomainController,            34, 55, bool);
    DATO_ATTRIBUTE(domainUniqueId,                35, 56, CGuid);
    DATO_ATTRIBUTE(distinguishedName,             36, 57, std::string);
    DATO_ATTRIBUTE(domainDistinguishedName,       37, 58, std::string);
    DATO_ATTRIBUTE(manualProxyInfo,               38, 59, ManualProxyInfo, .isSecret = true);
    DATO_ATTRIBUTE(proxyPushAgentIdOnDeploy,     100, 60, int);
    DATO_ATTRIBUTE(deploymentOverrideName,                            103, 61, bool);
    DATO_ATTRIBUTE(deploymentOverrideVorlaGroupId,                    104, 62, bool);
    DATO_ATTRIBUTE(deploymentOverrideTag,                             105, 63, bool);
    DATO_ATTRIBUTE(deploymentOverridePublicSiteAddress,               106, 64, bool);
    DATO_ATTRIBUTE(deploymentOverrideComments,                        107, 65, bool);
    DATO_ATTRIBUTE(deploymentOverrideAttendedSupportAccessPolicyId,   108, 66, bool);
    DATO_ATTRIBUTE(deploymentOverrideUnattendedSupportAccessPolicyId, 109, 67, bool);
    DATO_ATTRIBUTE(deploymentOverrideVorlaPolicyId,                   110, 68, bool);
    DATO_ATTRIBUTE(deploymentOverrideMaxOfflineSecs,                  111, 69, bool);
    DATO_ATTRIBUTE(deploymentOverrideCallbackButtonProfileId,         116, 70, bool);
    DATO_ATTRIBUTE(deploymentOverrideCallbackButtonDirectQueueId,     117, 71, bool);
    DATO_ATTRIBUTE(midSessionDeploymentCKey,     112, 72, std::string, .isSecret = true);
    // clang-format on
};

}  // namespace wire
