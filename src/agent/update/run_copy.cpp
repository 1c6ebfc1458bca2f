#include "agent/update/run_copy.h"

#include <stdexcept>

#include "config/site_settings.h"
#include "host/files.h"
#include "log/log.h"
#include "platform/file.h"
#include "platform/folders.h"
#include "text/strings.h"

namespace {

// Tells the installations of one machine apart.
std::string installationTag() {
    return std::to_string(hashText(CEnvironment::GetExePath().path()));
}

// Whoever can write to the folder could exchange the installer after it has been checked. Others
// may have made it before us, to that end.
bool makePrivate(const CDir& folder) {
    const std::string path = folder.getFullPath();
    if (host::isPrivateFolder(path))
        return true;
    folder.removeTree();
    return folder.create(FilePerms::ownerOnly()) == 0 && host::isPrivateFolder(path);
}

CDir makeRunFolder(AConfigDB& settings) {
    if (settings.getValue("autoupdate_use_app_res_dir") == "1")
        return CEnvironment::GetBaseDir();

    const std::string name = getSiteSetting("BRAND_CNAME") + "-au";
    CDir folder = CEnvironment::GetWritableProbeDir(true) / name;
    if (!makePrivate(folder)) {
        folder = CEnvironment::GetWritableProbeDir(false) / name;
        if (!makePrivate(folder))
            throw std::runtime_error("no private folder for the installer: " + folder.path());
    }
    folder.rmdirOnReboot();
    return folder;
}

// The installers of upgrades that failed, but for one that still runs.
void removeEarlierCopies(const CDir& folder) {
    for (const CPath& file : CPath::listEntries(folder)) {
        if (file.getFileName().starts_with(installationTag()) && CFile().open(file, "ab"))
            CFile::remove(file);
    }
}

// One that can be written to. An earlier installer may still run from the first.
CPath findRunFile(const CDir& folder, const std::string& name) {
    CPath path;
    for (int count = -1; count < 99; ++count) {
        path = folder / (installationTag() + (count < 0 ? "" : std::to_string(count)) + "-" + name);
        if (CFile().open(path, "ab"))
            return path;
    }
    throw std::runtime_error("error opening file for write: " + path.path());
}

}  // namespace

CPath makeRunCopy(const CPath& installer, const std::string& name, AConfigDB& settings) {
    const CDir folder = makeRunFolder(settings);
    removeEarlierCopies(folder);
    const CPath copy = findRunFile(folder, name);
    if (!CFile::copy(installer, copy)) {
        CFile::remove(copy);
        throw std::runtime_error("failed to copy cached installer to run location: " + copy.path());
    }
    settings.setValue("autoupdate_installer", copy.path());
    LOG(AUTO_UPDATER, INFO) << "installer ready to execute: " << copy.path();
    return copy;
}
