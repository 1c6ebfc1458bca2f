#include "agent/button/callback_button_deployer.h"

#include <algorithm>
#include <array>
#include <stdexcept>

#include "agent/button/request.h"
#include "agent/button/shortcuts.h"
#include "config/ini_file_config_db.h"
#include "crypto/hash.h"
#include "host/files.h"
#include "log/log.h"
#include "platform/base64.h"
#include "platform/environment.h"
#include "platform/file.h"
#include "platform/folders.h"
#include "runtime/clocks.h"

using nlohmann::json;

namespace harlen {
namespace {

constexpr auto section = "callback_button";

struct Icon {
    std::string format, data;
};

Icon readIcon(json& profile, const std::string& kind) {
    const std::string name = kind + "_icon_format";
    const std::string format = profile[name].get<std::string>();
    constexpr std::array<std::string_view, 3> formats = {"png", "ico", "icns"};
    if (std::ranges::find(formats, format) == formats.end())
        throw std::runtime_error(name + " is not an acceptable value -- [" + format + "]");
    return {format, base64Decode(profile[kind + "_icon_data"].get<std::string>())};
}

// A file for users to see, under a name that no earlier one had. It goes with the object unless it
// is kept.
class IconFile : public CFile {
public:
    IconFile(const std::string& kind, const std::string& id, const Icon& icon)
        : CFile(CEnvironment::GetAppDataDir() /
                ("cb-" + kind + "-" + tagOf(id) + "." + icon.format)) {
        removeOnDestroy();
        if (host::replaceFile(path(), icon.data, host::AccessRule::localUsers()))
            LOG(HARLEN_CLIENT, ERROR) << "can't write " << path();
    }
    void keep() { removeOnDestroy(false); }

private:
    static std::string tagOf(const std::string& id) {
        const std::string text = id + std::to_string(clocks::wallSeconds());
        return crypto::hash::engine()
            .digest(crypto::hash::Algorithm::SHA1, text.data(), text.size())
            .toHex()
            .substr(0, 8);
    }
};

std::unique_ptr<AConfigDB> openDeployment(AConfigDB& settings, const std::string& id) {
    return settings.openSection(joinSections(joinSections(section, "app"), id));
}

// Starts the wizard of that button.
std::vector<std::string> computeArgv(const std::string& id) {
    TRACE(HARLEN_CLIENT, DBG1, "CallbackButtonDeployerWin32::computeArgv");
    return {CEnvironment::GetExePath().path(), "--callback-button", id};
}

void undeploy(AConfigDB& settings) {
    TRACE(HARLEN_CLIENT, DBG1, "dharl::CallbackButtonDeployerDesktop::undeploy");
    const std::string id = settings.getValue("deployment_id", {}, section);
    if (!id.empty()) {
        removeButtonShortcuts(*openDeployment(settings, id));
        for (const char* key : {"profile_icon_file", "shortcut_icon_file"})
            CFile::remove(CEnvironment::GetAppDataDir() / settings.getValue(key, "bogus", section));
    }
    settings.deleteSection(section);
}

}  // namespace

struct CallbackButtonDeployer::Profile {
    Icon shortcutIcon, icon;
    ButtonTitles titles;
    std::vector<host::ShortcutPlace> places;
};

CallbackButtonDeployer::CallbackButtonDeployer(HarlenClientLogicInterface& agent, NLSContext& nls)
    : m_agent(agent), m_nls(nls) {
    TRACE(HARLEN_CLIENT, DBG1, "harlen::CallbackButtonDeployer::CallbackButtonDeployer");
}

bool CallbackButtonDeployer::follow(const wire::HarlenClientConfig& config) {
    TRACE(HARLEN_CLIENT, DBG1, "harlen::CallbackButtonDeployer::{ctor}::<lambda_1>::operator ()");
    try {
        // Changes with the profile. 0: there is to be no button.
        const int clock = *config.callbackButtonProfileClock;
        const std::string& id = *config.callbackButtonHarlenClientId;

        AConfigDB& settings = m_agent.settings().db();
        const int oldClock = settings.getInt("clock", 0, section);
        const std::string oldId = settings.getValue("deployment_id", {}, section);
        const bool isDeployed = oldClock != 0 || !oldId.empty();
        if (clock == 0 && isDeployed) {
            LOG(HARLEN_CLIENT, INFO) << "undeploying callback button: " << oldId;
            undeploy(settings);
        }
        if (clock == 0 || (clock == oldClock && id == oldId))
            return true;

        const Profile profile = fetchDeploymentData(id);
        if (isDeployed) {
            LOG(HARLEN_CLIENT, INFO) << "updating existing callback button";
            undeploy(settings);
        } else {
            LOG(HARLEN_CLIENT, INFO) << "deploying new callback button: " << id;
        }
        deploy(id, clock, profile);
        return true;
    } catch (const std::exception& error) {
        LOG(HARLEN_CLIENT, ERROR) << "exception while handling config change -- " << error.what();
        return false;
    }
}

CallbackButtonDeployer::Profile CallbackButtonDeployer::fetchDeploymentData(const std::string& id) {
    TRACE(HARLEN_CLIENT, DBG1, "harlen::CallbackButtonDeployer::fetchDeploymentData");
    if (id.empty())
        throw std::runtime_error("no harlen client id in config, not deploying callback button");

    const auto whose =
        CEnvironment::IsElevated() ? CEnvironment::SystemLanguage : CEnvironment::UserLanguage;
    const std::string locale = m_nls.systemLocaleCode(CEnvironment::GetUILanguage(whose)).code;
    json answer = makeCBHTTPRequest(m_agent, CHTTPRequest::Get10, id, "callback_button_profile",
                                    {{"locale_code", locale}});
    json& data = answer["profile_data"];

    Profile profile{readIcon(data, "shortcut"), readIcon(data, "profile"), ButtonTitles(data), {}};
    const bool isForAllUsers = m_agent.settings().isService();
    if (data["menu_shortcut"].get<bool>())
        profile.places.push_back({false, isForAllUsers, {}});
    if (data["desktop_shortcut"].get<bool>())
        profile.places.push_back({true, isForAllUsers, {}});
    return profile;
}

void CallbackButtonDeployer::deploy(const std::string& id, int clock, const Profile& profile) {
    IconFile icon("profile", id, profile.icon);
    IconFile shortcutIcon("shortcut", id, profile.shortcutIcon);

    // The clock comes last: what breaks off is removed before the next attempt.
    AConfigDB& settings = m_agent.settings().db();
    settings.setValue("deployment_id", id, section);
    settings.setValue("title", profile.titles.title, section);
    settings.setValue("short_title", profile.titles.shortTitle, section);
    settings.setValue("profile_icon_file", icon.getFileName(), section);
    settings.setValue("shortcut_icon_file", shortcutIcon.getFileName(), section);
    const ButtonShortcuts shortcuts{profile.titles.title, shortcutIcon.path(), computeArgv(id),
                                    profile.places};
    shortcuts.create(*openDeployment(settings, id));
    settings.setInt("clock", clock, section);
    icon.keep();
    shortcutIcon.keep();
}

void CallbackButtonDeployer::undeployRaw(AConfigDB& settings) {
    TRACE(HARLEN_CLIENT, DBG1, "harlen::CallbackButtonDeployer::undeployRaw");
    try {
        undeploy(settings);
    } catch (const std::exception& error) {
        LOG(HARLEN_CLIENT, ERROR) << "exception in undeploy -- " << error.what();
    }
}

void renew_callback_buttons() {
    CINIFileConfigDB settings(ownSettingsFile(), {}, false);
    const std::string id = settings.getValue("deployment_id", {}, section);
    const std::string icon = settings.getValue("shortcut_icon_file", {}, section);
    if (!id.empty())
        renewButtonShortcuts(*openDeployment(settings, id),
                             (CEnvironment::GetAppDataDir() / icon).path(), computeArgv(id));
}

void cleanup_callback_buttons() {
    CINIFileConfigDB settings(ownSettingsFile(), {}, false);
    CallbackButtonDeployer::undeployRaw(settings);
}

}  // namespace harlen
