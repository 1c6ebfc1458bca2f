#include "app/legacy_installation.h"

#include <stdexcept>

#include "agent/update/installation.h"
#include "app/run.h"
#include "app/session_link.h"
#include "config/ini_file_config_db.h"
#include "config/site_settings.h"
#include "host/files.h"
#include "log/log.h"
#include "platform/file.h"
#include "platform/folders.h"
#include "platform/shexec.h"

namespace {

constexpr auto legacyMarker = "BF13227E-B446-4E12-913E-7E5FBBEE54F6";
constexpr auto ownMarker = "3B8C36A7-A937-4B22-A96A-5857B2F22C32";

// In the root section of the agent's settings, and in the section "Harlen" of the old client's.
constexpr const char* sharedKeys[] = {
    "active_update_interval",
    "allow_portals_to_start_session",
    "authKey",
    "cluster_nodes",
    "cluster_nodes_choose_method",
    "cluster_nodes_options",
    "cluster_preferred_node",
    "connection_type",
    "is_service",
    "last_connected_node",
    "listening_port",
    "locale_code",
    "max_offline_days",
    "passive_certificate",
    "passive_update_interval",
    "restrict_vorla_uninstall",
    "scoped_system_id",
    "update_token",
};
constexpr const char* sharedSections[] = {"ActiveReconnect", "PassiveReconnect"};

CPath secureFile(const char* name) {
    return CEnvironment::GetAppDataDir() / ("secure/" + std::string(name));
}

// `from` and `to` stand at the sections that correspond.
void copyClientSettings(AConfigDB& from, AConfigDB& to) {
    for (const char* key : sharedKeys)
        to.setStored(key, {}, from.getStored(key, {}).value_or(AConfigDB::StoredValue()));
    for (const char* section : sharedSections)
        from.copySubtree(section, to, section, true);
}

void copyProxySettings(const CPath& from, const CPath& to) {
    CINIFileConfigDB target(to);
    CINIFileConfigDB(from).copySubtree("Proxy", target, "Proxy", true);
}

// The old client keeps keys and passwords among its other settings, so that file is for its owner
// alone from the start.
bool writePrivately(const CPath& file, std::string_view text) {
    return host::replaceFile(file.path(), text, host::AccessRule::ownerOnly()) == 0;
}
bool copyPrivately(const CPath& from, const CPath& to) {
    const auto text = host::readFile(from.path());
    return text && writePrivately(to, *text);
}

// For an agent that never was an old client: that one would have lived where the agent does, or
// above the folder named after the appliance.
CDir legacyFolderOfAgent() {
    const CDir own = CEnvironment::GetExeDir();
    return own.getFileName() == getSiteSetting("WWWHOST") ? CDir(own.getDirectory()) : own;
}

void rebuildLegacySettings(const CDir& legacyFolder) {
    const CPath file = legacyFolder / "settings.ini";
    if (legacyFolder.path() == CEnvironment::GetExeDir().path()) {
        // The agent needs the rest of this file until it is removed.
        copyPrivately(file, file);
        CINIFileConfigDB settings(file);
        settings.deleteSection("Harlen");
        settings.deleteSection("Proxy");
    } else {
        writePrivately(file, "");
    }
    CINIFileConfigDB own(ownSettingsFile()), legacy(file, "Harlen");
    copyClientSettings(own, legacy);
    copyProxySettings(secureFile("proxy.ini"), file);
}

}  // namespace

void upgrade_from_nsis(const CCmdLineArgs& arguments) {
    TRACE(HARLEN_CLIENT, DBG1, "upgrade_from_nsis");
    const int at = arguments.find("--nsis-upgrade");
    if (at < 0 || at + 1 == int(arguments.size()))
        return;
    const CDir legacyFolder = arguments[at + 1];
    CINIFileConfigDB settings(ownSettingsFile());
    const CPath copy = secureFile("nsis-settings.ini");  // kept for a way back
    const bool isCopied = copyPrivately(legacyFolder / "settings.ini", copy);
    settings.setValue("nsis_install_path", arguments[at + 1], "nsis");
    if (!isCopied) {
        LOG(HARLEN_CLIENT, ERROR) << "there are no settings to import in " << legacyFolder.path();
        return;
    }
    CINIFileConfigDB legacy(copy, "Harlen");
    copyClientSettings(legacy, settings);
    copyProxySettings(copy, secureFile("proxy.ini"));
}

void uninstall_nsis(const CDir& legacyFolder) {
    TRACE(HARLEN_CLIENT, DBG1, "uninstall_nsis");
    CPath::touch(legacyFolder / "rmdir-blocker.h");
    CINIFileConfigDB(legacyFolder / "settings.ini", "Harlen")
        .setValue("already_requested_unharl", "1");
    const std::string uninstaller = (legacyFolder / "uninstall.bat").path();
    LOG(HARLEN_CLIENT, INFO) << "NSIS uninstall output was: "
                             << shexec_foreground_argv({uninstaller}).text;

    if ((legacyFolder / legacyMarker).exists()) {
        legacyFolder.removeTreeFiltered([&](const std::string& name) {
            const CDir entry = legacyFolder / name;
            const bool isOwn = (entry / ownMarker).exists();
            if (isOwn)
                LOG(HARLEN_CLIENT, INFO)
                    << "skipping cleanup of our own install folder -- " << entry.path();
            return !isOwn;
        });
    } else {
        LOG(HARLEN_CLIENT, WARNING) << "skipping old cleanup -- did not find marker file in old "
                                       "NSIS installation dir -- "
                                    << legacyFolder.path();
    }
    CINIFileConfigDB installation(installationSettingsFile());
    setup_url_associations(installation.getValue("system_install") == "1");
}

void installer_about_to_upgrade(const FennorVersion& version) {
    TRACE(HARLEN_CLIENT, DBG1, "installer_about_to_upgrade");
    legacyInstallDir().clear();  // a downgrade before this may have failed
    if (version.toVersionNumbers() >= FennorVersion::VersionNumbers{24, 3, 1})
        return;
    LOG(HARLEN_CLIENT, INFO) << "re-creating legacy client's INI file before downgrading";
    CDir legacyFolder =
        CINIFileConfigDB(ownSettingsFile()).getValue("nsis_install_path", {}, "nsis");
    if (legacyFolder.path().empty()) {
        legacyFolder = legacyFolderOfAgent();
        rebuildLegacySettings(legacyFolder);
    } else {
        copyPrivately(secureFile("nsis-settings.ini"), legacyFolder / "settings.ini");
    }
    CFile::copy(CEnvironment::GetExeDir() / "noop.exe",
                legacyFolder / (getSiteSetting("DOVOVI_CLIENT_CNAME") + ".exe"));
    legacyInstallDir() = legacyFolder.path();
}

void installer_terminate_for_upgrade(ev::ContextInterface& service) {
    TRACE(HARLEN_CLIENT, DBG1, "installer_terminate_for_upgrade");
    if (legacyInstallDir().empty())
        return;
    service.getQueue().enqueue([] { throw dharl::Uninstall{"downgrading to NSIS", false}; });
    throw std::runtime_error("uninstalling MSI");
}
