#include "agent/archive/archivers.h"

namespace harlen {
namespace {

using wire::HarlenClient;
using wire::HarlenClientConfig;
using wire::HarlenClientDeployTimeInfo;

constexpr StableAttribute clientAttributes[] = {
    stable<HarlenClient::i_computerName>("cn"),
    stable<HarlenClient::i_fqdn>("hn"),
    stable<HarlenClient::i_thumbnail>("tn"),
    stable<HarlenClient::i_workgroup>("wg"),
    stable<HarlenClient::i_domain>("dm"),
    stable<HarlenClient::i_operatingSystem>("os"),
    stable<HarlenClient::i_operatingSystemType>("ost"),
    stable<HarlenClient::i_isHeadless>("ih"),
    stable<HarlenClient::i_consoleUser>("cu"),
    stable<HarlenClient::i_CPU>("cpu"),
    stable<HarlenClient::i_disk>("disk"),
    stable<HarlenClient::i_uptime>("up"),
    stable<HarlenClient::i_supportsPassiveConnections>("sp"),
    stable<HarlenClient::i_networkInterfaces>("ni"),
    stable<HarlenClient::i_installMode>("im"),
    stable<HarlenClient::i_unavailableReason>("ur"),
    stable<HarlenClient::i_uniqueId>("adui"),
    stable<HarlenClient::i_description>("desc"),
    stable<HarlenClient::i_isDomainController>("dc"),
    stable<HarlenClient::i_domainUniqueId>("duid"),
    stable<HarlenClient::i_distinguishedName>("dn"),
    stable<HarlenClient::i_domainDistinguishedName>("ddn"),
    stable<HarlenClient::i_manualProxyInfo>("mpi"),
};

constexpr StableAttribute configAttributes[] = {
    stable<HarlenClientConfig::i_statsUpdateAttributes>("sattr"),
    stable<HarlenClientConfig::i_activeStatsUpdateInterval>("aui"),
    stable<HarlenClientConfig::i_passiveStatsUpdateInterval>("pui"),
    stable<HarlenClientConfig::i_totalHarlenClientCount>("thc"),
    stable<HarlenClientConfig::i_activeHarlenClientCount>("ahc"),
    stable<HarlenClientConfig::i_minimumReconnectDelay>("mrd"),
    stable<HarlenClientConfig::i_serverConnectionsPerSecond>("acs"),
    stable<HarlenClientConfig::i_droneRespawnInterval>("rpi"),
    stable<HarlenClientConfig::i_proxyDetectInterval>("pdi"),
    stable<HarlenClientConfig::i_restrictUserUninstall>("ru"),
    stable<HarlenClientConfig::i_connectionType>("ct"),
    stable<HarlenClientConfig::i_maximumOfflineDays>("mod"),
    stable<HarlenClientConfig::i_serverPingFrequency>("spf"),
    stable<HarlenClientConfig::i_vorlaNotificationEnabled>("vne"),
    stable<HarlenClientConfig::i_vorlaAuthorizationEnabled>("vae"),
    stable<HarlenClientConfig::i_vorlaScheduleEnabled>("vse"),
    stable<HarlenClientConfig::i_clusterNodes>("cn"),
    stable<HarlenClientConfig::i_clusterNodesChooseMethod>("cncm"),
    stable<HarlenClientConfig::i_clusterNodesOptions>("cno"),
    stable<HarlenClientConfig::i_clusterPreferredNode>("cpn"),
    stable<HarlenClientConfig::i_serverConnectionThreshold>("sct"),
    stable<HarlenClientConfig::i_serverConnectionBalloon>("scb"),
    stable<HarlenClientConfig::i_serverConnectionCount>("scc"),
    stable<HarlenClientConfig::i_isClusteringSupported>("ics"),
    stable<HarlenClientConfig::i_isAdHocSpawningEnabled>("ahe"),
    stable<HarlenClientConfig::i_callbackButtonHarlenClientId>("cbhcid"),
    stable<HarlenClientConfig::i_callbackButtonProfileClock>("cbhc"),
};

constexpr StableAttribute deployAttributes[] = {
    stable<HarlenClientDeployTimeInfo::i_comments>("comments"),
    stable<HarlenClientDeployTimeInfo::i_publicSiteAddress>("publicSite"),
    stable<HarlenClientDeployTimeInfo::i_vorlaGroupTypeAndCodeName>("vorlaGroup"),
    stable<HarlenClientDeployTimeInfo::i_name>("name"),
    stable<HarlenClientDeployTimeInfo::i_tag>("tag"),
    stable<HarlenClientDeployTimeInfo::i_attendedSupportAccessPolicyCodeName>("attended_sap"),
    stable<HarlenClientDeployTimeInfo::i_unattendedSupportAccessPolicyCodeName>("unattended_sap"),
    stable<HarlenClientDeployTimeInfo::i_vorlaPolicyCodeName>("vorlaPolicy"),
    stable<HarlenClientDeployTimeInfo::i_maxOfflineSecs>("maxOfflineSecs"),
    stable<HarlenClientDeployTimeInfo::i_callbackButtonProfileCodeName>("callbackButtonProfile"),
    stable<HarlenClientDeployTimeInfo::i_callbackButtonDirectQueueTypeAndCodeName>(
        "callbackButtonDirectQueue"),
};

}  // namespace

HarlenClientStableArchiver::HarlenClientStableArchiver() : StableArchiver(clientAttributes) {}

HarlenClientConfigStableArchiver::HarlenClientConfigStableArchiver()
    : StableArchiver(configAttributes) {}

HarlenClientDeployTimeInfoStableArchiver::HarlenClientDeployTimeInfoStableArchiver()
    : StableArchiver(deployAttributes) {}

}  // namespace harlen
