#include "platform/dir.h"

#include <unistd.h>

#include <cerrno>
#include <filesystem>

#include "host/removals.h"
#include "host/user.h"
#include "log/log.h"
#include "platform/file.h"

namespace fs = std::filesystem;

namespace {

void removeLater(const std::string& path) {
    if (const host::ErrorCode code = host::removeLater(path))
        LOG(UTIL, WARNING) << "can't remove " << path << " later -- " << host::errorText(code);
}

void removeAll(const std::string& path) {
    std::error_code error;
    fs::remove_all(path, error);  // looks at links as such, safe against exchanged folders
    if (!error)
        return;
    LOG(UTIL, INFO) << "can't remove " << path << " now -- " << error.message();
    removeLater(path);
}

}  // namespace

CDir::CDir(const CPath& path) : CPath(path.path().empty() ? path : CPath(path.path() + "/")) {}

int CDir::create(const FilePerms& perms) const {
    const CPath folder = getFullPath();
    if (folder.isDirectory())
        return 0;
    if (folder.path().empty())
        return ENOENT;
    if (const int failure = CDir(folder.getDirectory()).create(perms))
        return failure;

    // Other users need what root makes, whatever its umask.
    static const FilePerms openToAll("D:(A;;FR;;;BU)");
    const bool isDefault = perms.rule().isDefault();
    std::error_code error;
    const bool isNew = fs::create_directory(folder.path(), error);
    if (!isNew || (isDefault && host::currentUid() != 0))
        return error.value();

    CFile opened;
    if (opened.open(folder, "r") && opened.setPerms(isDefault ? openToAll : perms))
        return 0;
    fs::remove(folder.path(), error);
    return EPERM;
}

int CDir::remove(bool later) const {
    const std::string folder = getFullPath();
    if (rmdir(folder.c_str()) == 0)
        return 0;
    const int error = errno;
    // Its error may come before that of a folder that isn't empty.
    std::error_code unknown;
    const bool isEmpty = error != ENOTDIR && fs::is_empty(folder, unknown);
    return later && isEmpty && !host::removeLater(folder) ? 0 : error;
}

void CDir::removeTree() const {
    LOG(UTIL, DBG1) << "recursive delete (followLinks: " << false << ") " << path();
    removeAll(getFullPath());
}

void CDir::removeTreeFiltered(const std::function<bool(const std::string& name)>& filter) const {
    const std::string folder = getFullPath();
    std::error_code error;
    if (fs::is_symlink(folder, error))
        return;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end;
         entry.increment(error)) {
        if (!filter || filter(entry->path().filename()))
            removeAll(entry->path());
    }
}

void CDir::rmdirOnReboot() const {
    removeLater(getFullPath());
}

bool CDir::chdir() const {
    std::error_code error;
    fs::current_path(path(), error);
    return !error;
}

std::string getCurrentWorkingDir() {
    std::error_code error;
    return fs::current_path(error);
}
