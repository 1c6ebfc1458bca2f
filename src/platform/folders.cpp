#include "platform/folders.h"

#include <unistd.h>

#include <mutex>
#include <stdexcept>
#include <system_error>

#include "host/files.h"
#include "log/log.h"
#include "platform/file.h"
#include "platform/shexec.h"
#include "platform/temp_file.h"

namespace {

// What was said at the start; empty: nothing was.
struct Settled {
    std::mutex mutex;
    CDir appData, base, systemTemp;
};

Settled& settled() {
    static Settled& folders = *new Settled;
    return folders;
}

void settle(CDir Settled::* which, const CDir& folder) {
    const std::lock_guard lock(settled().mutex);
    settled().*which = folder;
}

CDir settledOr(CDir Settled::* which, CDir (*usual)()) {
    {
        const std::lock_guard lock(settled().mutex);
        if (!(settled().*which).path().empty())
            return settled().*which;
    }
    return usual();
}

CDir madeOnDemand(CDir folder) {
    folder.create();
    return folder;
}

bool isWritable(const CDir& folder) {
    const CPath probe = CEnvironment::MakeTempFile("probe", folder);
    return CPath::touch(probe) == 0 && CFile::remove(probe) == 0;
}

}  // namespace

void setupAppDataDir(const CPath& path, const FilePerms& perms) {
    const CDir folder = path.getFullPath();
    if (const int error = folder.create(perms))
        throw std::runtime_error("failed to create AppDataDir [" + path.path() + "] -- " +
                                 std::generic_category().message(error));
    settle(&Settled::appData, folder);
    LOG(UTIL, INFO) << "appdata dir set to " << folder.path();
}

namespace CEnvironment {

const CPath& GetExePath() {
    static const CPath& path = *new CPath(getProcessImagePath(getpid()));
    return path;
}

CDir GetExeDir() {
    return GetExePath().getDirectory();
}
CDir GetBaseDir() {
    return settledOr(&Settled::base, GetExeDir);
}
void SetBaseDir(const CDir& folder) {
    settle(&Settled::base, folder);
}

CDir GetAppDataDir() {
    return settledOr(&Settled::appData, GetExeDir);
}

CDir GetTempDir() {
    return madeOnDemand(GetAppDataDir() / "tmp");
}
CDir GetCacheDir() {
    return madeOnDemand(GetAppDataDir() / ".cache");
}

CDir GetHomeDir() {
    return host::folder(host::Folder::Home);
}
CDir GetDesktopDir() {
    return host::folder(host::Folder::Desktop);
}
CDir GetSystemTempDir() {
    return settledOr(&Settled::systemTemp, [] { return CDir(host::folder(host::Folder::Temp)); });
}
void SetSystemTempDir(const CDir& folder) {
    settle(&Settled::systemTemp, folder);
}
CDir GetWindowsDir() {
    return host::folder(host::Folder::Configuration);
}

CDir GetWritableProbeDir(bool common) {
    const CDir wanted = host::folder(common ? host::Folder::CommonData : host::Folder::UserData);
    if (isWritable(wanted))
        return wanted;
    const CDir own = host::folder(host::Folder::UserData);
    return isWritable(own) ? own : GetSystemTempDir();
}

}  // namespace CEnvironment
