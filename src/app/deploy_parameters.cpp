#include "app/deploy_parameters.h"

#include <algorithm>
#include <limits>

#include "agent/core/product_type.h"
#include "config/ini_file_config_db.h"
#include "log/log.h"
#include "platform/file.h"
#include "platform/folders.h"
#include "text/strings.h"
#include "wire/deploy_info.h"

namespace {

constexpr auto section = "deploy-params";

std::optional<HarlenClientDeployInfo> readKeyInfo(const std::string& text) {
    if (text.empty())
        return {};
    auto info = decodeDeployTimeInfo(text);
    if (!info)
        LOG(HARLEN_CLIENT, ERROR) << "failed to parse key_info";
    return info;
}

// False when its password can't be stored now. The mark is encrypted like the password, so it fails
// for the same reasons.
bool takeProxy(const ManualProxyInfo& proxy, const std::string& mark, AConfigDB& store,
               CConnectionFactory& factory) {
    constexpr auto markName = "proxy_taken";
    if (proxy.proxy.scheme == net::ProxyServer::Invalid ||
        store.getValue(markName, {}, section) == mark)
        return true;
    try {
        factory.migrateDeployTimeProxyCredentials(proxy);
        return store.setSecureValue(markName, {mark.data(), mark.size(), 's'}, section);
    } catch (const std::exception& error) {
        LOG(HARLEN_CLIENT, ERROR) << "can't store the proxy yet -- " << error.what();
        return false;
    }
}

void takeFromUpgrade(CConnectionFactory& factory) {
    const CPath file = CDir(CEnvironment::GetAppDataDir() / "secure") / "upgrade.ini";
    if (!file.exists())
        return;
    if (const auto info = readKeyInfo(CINIFileConfigDB(file).getValue("key_info", {}, section)))
        factory.reserveProxyPassword(info->proxy);
    CFile::remove(file);
}

int secondsOf(const std::string& minutes) {
    using Limits = std::numeric_limits<int>;
    return int(
        std::clamp<int64_t>(int64_t(stringToInt(minutes)) * 60, Limits::min(), Limits::max()));
}

// How the endpoint is to be filed. Nothing when no parameter tells.
std::optional<wire::HarlenClientDeployTimeInfo> readFiling(AConfigDB& settings) {
    wire::HarlenClientDeployTimeInfo info;
    bool isAnySet = false;
    const auto take = [&](const char* key, auto set) {
        const std::string value = settings.getValue(key, {}, section);
        if (value.empty())
            return;
        LOG(HARLEN_CLIENT, INFO) << "Got " << key << " " << value;
        set(value);
        isAnySet = true;
    };
    const auto takeText = [&](const char* key, dato::mo::Attribute<std::string>& attribute) {
        take(key, [&](const std::string& value) { attribute.set(value); });
    };

    if (settings.getValue("vc_ephemeral", {}, section) == "1")
        take("vc_ephemeral", [&](const auto&) { info.maxOfflineSecs.set(300); });
    takeText("vc_vorla_group", info.vorlaGroupTypeAndCodeName);
    takeText("vc_name", info.name);
    takeText("vc_tag", info.tag);
    takeText("vc_comments", info.comments);
    const bool isTolvane = getProductType() == ProductType::Tolvane;
    if (isTolvane) {
        takeText("vc_session_policy_present", info.attendedSupportAccessPolicyCodeName);
        takeText("vc_session_policy_not_present", info.unattendedSupportAccessPolicyCodeName);
    } else {
        takeText("vc_session_policy", info.unattendedSupportAccessPolicyCodeName);
    }
    takeText("vc_vorla_policy", info.vorlaPolicyCodeName);
    takeText("vc_public_site_address", info.publicSiteAddress);
    take("vc_max_offline_minutes",
         [&](const std::string& minutes) { info.maxOfflineSecs.set(secondsOf(minutes)); });
    if (isTolvane) {
        takeText("vc_callback_button_profile", info.callbackButtonProfileCodeName);
        takeText("vc_callback_button_direct_queue", info.callbackButtonDirectQueueTypeAndCodeName);
    }
    return isAnySet ? std::optional(info) : std::nullopt;
}

}  // namespace

void dharl::transferDeployTimeInfo(harlen::HarlenClientSettings& settings,
                                   CConnectionFactory& factory) {
    TRACE(HARLEN_CLIENT, DBG1, "dharl::`anonymous-namespace'::transferDeployTimeInfo");
    takeFromUpgrade(factory);
    AConfigDB& store = settings.db();
    if (store.listKeys(section).empty())
        return;
    const std::string keyInfo = store.getValue("key_info", {}, section);
    const std::string mark = std::to_string(hashText(keyInfo));
    const auto info = readKeyInfo(keyInfo);
    if (store.getValue("taken", {}, section) != mark) {
        if (info) {
            LOG(HARLEN_CLIENT, INFO) << "key_info accepted";
            settings.setAuthKey(info->authKey);
            settings.setMaxOfflineDays(uint64_t(info->maxOfflineDays));
        }
        if (const auto filing = readFiling(store))
            settings.setDeployTimeInfo(*filing);
    }
    const bool isProxyStored = !info || takeProxy(info->proxy, mark, store, factory);
    // What a full disk didn't take is stored later, and this with it: by the next start the
    // appliance may have given the agent another key.
    if (store.setValue("taken", mark, section) && isProxyStored)
        store.deleteSection(section);
}
