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

struct AppData {
    std::mutex mutex;
    CDir folder;
};

AppData& appData() {
    static AppData& data = *new AppData;
    return data;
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
    {
        const std::lock_guard lock(appData().mutex);
        appData().folder = folder;
    }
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
    return GetExeDir();
}

CDir GetAppDataDir() {
    const std::lock_guard lock(appData().mutex);
    return appData().folder.path().empty() ? GetExeDir() : appData().folder;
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
    return host::folder(host::Folder::Temp);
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
