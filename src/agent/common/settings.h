#pragma once

#include <cstdint>
#include <map>
#include <nlohmann/json.hpp>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "config/config_db.h"
#include "wire/cluster_node.h"
#include "wire/harlen_client_deploy_time_info.h"
#include "wire/harlen_client_types.h"

// One setting is one row: its type, reader, writer and key, and what it is while nothing is stored.
#define HARLEN_SETTING(type_, reader_, writer_, key_, ...) \
    type_ reader_() const {                                \
        return read<type_>(key_, type_{__VA_ARGS__});      \
    }                                                      \
    bool writer_(const type_& value) {                     \
        return write<type_>(key_, value);                  \
    }

namespace harlen {

// How far a removal of the agent has come that was asked for on its machine.
enum class Removal {
    None,
    Requested,
    ServerInformed,  // or it can't be
};

// What the agent remembers of itself and of what the appliance told it, by name and type.
//
// Every call goes to the store, so what the service writes is there for its other processes. Any
// thread may call. A list or an object that is damaged in the store throws dato::ar::UnarchiveError
// when it is read; other damaged values read as 0 or false. Setters return false when the disk
// didn't take the value.
class HarlenClientSettings {
public:
    using TextMap = std::map<std::string, std::string>;
    using Nodes = std::vector<RClusterNodeInfo>;
    using Node = std::optional<RClusterNodeInfo>;

    // Works on the store, which has to outlive it.
    explicit HarlenClientSettings(AConfigDB& db) : m_db(db) {}

    AConfigDB& db() const { return m_db; }

    // clang-format off
    HARLEN_SETTING(std::string, authKey, setAuthKey, "authKey")
    HARLEN_SETTING(std::string, state, setState, "state", "disconnected")
    HARLEN_SETTING(std::string, trouble, setTrouble, "trouble")  // why it isn't connected
    HARLEN_SETTING(Removal, externalUninstallState, setExternalUninstallState, "external_uninstall_state")
    HARLEN_SETTING(uint64_t, maxOfflineDays, setMaxOfflineDays, "max_offline_days", 180)
    HARLEN_SETTING(int64_t, onlineHeartbeat, setOnlineHeartbeat, "online_heartbeat")  // since 1970
    HARLEN_SETTING(int64_t, secondsInVain, setSecondsInVain, "seconds_in_vain")
    HARLEN_SETTING(int64_t, activeUpdateInterval, setActiveUpdateInterval, "active_update_interval")
    HARLEN_SETTING(int64_t, passiveUpdateInterval, setPassiveUpdateInterval, "passive_update_interval", 86400)

    HARLEN_SETTING(bool, restrictVorlaUninstall, setRestrictVorlaUninstall, "restrict_vorla_uninstall")
    HARLEN_SETTING(bool, vorlaAuthorizationEnabled, setVorlaAuthorizationEnabled, "vorla_authorization_enabled")
    HARLEN_SETTING(bool, vorlaNotificationEnabled, setVorlaNotificationEnabled, "vorla_notification_enabled")
    HARLEN_SETTING(bool, vorlaScheduleEnabled, setVorlaScheduleEnabled, "vorla_schedule_enabled")
    HARLEN_SETTING(bool, allowPortalsToStartSession, setAllowPortalsToStartSession, "allow_portals_to_start_session")

    HARLEN_SETTING(Nodes, clusterNodes, setClusterNodes, "cluster_nodes")
    HARLEN_SETTING(std::string, clusterSiteHosts, setClusterSiteHosts, "cluster_site_hosts")  // HOSTS at that time
    HARLEN_SETTING(std::string, clusterNodesChooseMethod, setClusterNodesChooseMethod, "cluster_nodes_choose_method")
    HARLEN_SETTING(TextMap, clusterNodesOptions, setClusterNodesOptions, "cluster_nodes_options")
    HARLEN_SETTING(Node, clusterPreferredNode, setClusterPreferredNode, "cluster_preferred_node")
    HARLEN_SETTING(std::string, lastConnectedNode, setLastConnectedNode, "last_connected_node")
    HARLEN_SETTING(std::string, triedNodes, setTriedNodes, "tried_nodes")  // before a start afresh
    HARLEN_SETTING(std::string, networkFingerprint, setNetworkFingerprint, "network_fingerprint")

    HARLEN_SETTING(std::string, cachedWqcPath, setCachedWqcPath, "cached-wqc-path")
    HARLEN_SETTING(std::string, cachedWqcHash, setCachedWqcHash, "cached-wqc-hash")

    HARLEN_SETTING(std::string, endpointJobOutputDir, setEndpointJobOutputDir, "endpoint_job_output_dir")
    HARLEN_SETTING(int64_t, lastEndpointJobLaunchUptime, setLastEndpointJobLaunchUptime, "lastEndpointJobLaunchUptime")

    // The installation and administrators write these; the agent only takes two of them back.
    HARLEN_SETTING(bool, isService, setIsService, "is_service")
    HARLEN_SETTING(bool, unharlOnAuthFailure, setUnharlOnAuthFailure, "setup:unharl_on_auth_failure")
    HARLEN_SETTING(bool, reconnectNow, setReconnectNow, "reconnect_now")

    // For whoever manages a drone: what it is to do, and the installer for that.
    HARLEN_SETTING(int, dmsCommand, setDmsCommand, "dms_command")
    HARLEN_SETTING(std::string, dmsAutoUpdateVersion, setDmsAutoUpdateVersion, "dms_auto_update_version")
    HARLEN_SETTING(std::string, dmsAutoUpdateFilename, setDmsAutoUpdateFilename, "dms_auto_update_filename")
    HARLEN_SETTING(std::string, dmsAutoUpdateParameters, setDmsAutoUpdateParameters, "dms_auto_update_parameters")  // an escaped list
    HARLEN_SETTING(int, dmsAutoUpdateExecuteBehavior, setDmsAutoUpdateExecuteBehavior, "dms_auto_update_execute_behavior")
    // clang-format on

    // A stored number that is no connection type means Active.
    HarlenClientConnectionType connectionType() const;
    bool setConnectionType(HarlenClientConnectionType type);

    // By which the appliance knows this machine again. Throws std::runtime_error while there is
    // none.
    nlohmann::json scopedSystemId() const;
    bool setScopedSystemId(const nlohmann::json& id);

    // How the endpoint is to be filed, until the appliance has accepted a login that told it.
    wire::HarlenClientDeployTimeInfo deployTimeInfo() const;
    bool setDeployTimeInfo(const wire::HarlenClientDeployTimeInfo& info);
    void clearDeployTimeInfo();

private:
    template <class T>
    T read(std::string_view key, T fallback) const;
    template <class T>
    bool write(std::string_view key, const T& value);

    AConfigDB& m_db;
};

}  // namespace harlen
