#include "agent/archive/harlen_client_config_archiver.h"

namespace harlen {
namespace {

using Record = wire::HarlenClientConfig;

constexpr StableAttribute attributes[] = {
    stable<Record::i_statsUpdateAttributes>("sattr"),
    stable<Record::i_activeStatsUpdateInterval>("aui"),
    stable<Record::i_passiveStatsUpdateInterval>("pui"),
    stable<Record::i_totalHarlenClientCount>("thc"),
    stable<Record::i_activeHarlenClientCount>("ahc"),
    stable<Record::i_minimumReconnectDelay>("mrd"),
    stable<Record::i_serverConnectionsPerSecond>("acs"),
    stable<Record::i_droneRespawnInterval>("rpi"),
    stable<Record::i_proxyDetectInterval>("pdi"),
    stable<Record::i_restrictUserUninstall>("ru"),
    stable<Record::i_connectionType>("ct"),
    stable<Record::i_maximumOfflineDays>("mod"),
    stable<Record::i_serverPingFrequency>("spf"),
    stable<Record::i_vorlaNotificationEnabled>("vne"),
    stable<Record::i_vorlaAuthorizationEnabled>("vae"),
    stable<Record::i_vorlaScheduleEnabled>("vse"),
    stable<Record::i_clusterNodes>("cn"),
    stable<Record::i_clusterNodesChooseMethod>("cncm"),
    stable<Record::i_clusterNodesOptions>("cno"),
    stable<Record::i_clusterPreferredNode>("cpn"),
    stable<Record::i_serverConnectionThreshold>("sct"),
    stable<Record::i_serverConnectionBalloon>("scb"),
    stable<Record::i_serverConnectionCount>("scc"),
    stable<Record::i_isClusteringSupported>("ics"),
    stable<Record::i_isAdHocSpawningEnabled>("ahe"),
    stable<Record::i_callbackButtonHarlenClientId>("cbhcid"),
    stable<Record::i_callbackButtonProfileClock>("cbhc"),
};

}  // namespace

HarlenClientConfigStableArchiver::HarlenClientConfigStableArchiver() : StableArchiver(attributes) {}

}  // namespace harlen
