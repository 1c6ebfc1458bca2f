#include "host/files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <filesystem>
#include <random>
#include <thread>

#include "host/root.h"
#include "host/user.h"

namespace host {

namespace fs = std::filesystem;

namespace {

// The desktop has a translated name, which the user's settings tell.
std::string desktopOf(const std::string& home) {
    const std::string inHome = "$HOME/";
    const std::string named = variableIn(home + ".config/user-dirs.dirs", "XDG_DESKTOP_DIR");
    if (named.starts_with(inHome))
        return home + named.substr(inHome.size()) + "/";
    return named.starts_with('/') ? named + "/" : home + "Desktop/";
}

std::string programsFolder() {
    std::error_code error;
    const auto folder = fs::read_symlink("/proc/self/exe", error).parent_path().parent_path();
    return folder.has_filename() ? folder.string() + "/" : "/";
}

std::string temporaryName() {
    std::random_device random;
    return "." + std::to_string(random()) + std::to_string(random()) + ".tmp";
}

// Names what is open, wherever it lies by now.
fs::path pathOf(const Descriptor& file) {
    return "/proc/self/fd/" + std::to_string(file.get());
}

// Gives a complete file its name, in place of another.
ErrorCode nameFile(const Descriptor& file, const fs::path& target) {
    // On the way it has a name that is always the same: what a process leaves there that is killed
    // right now goes with the next one.
    const fs::path passing = target.parent_path() / ("." + target.filename().string() + ".tmp");
    while (linkat(AT_FDCWD, pathOf(file).c_str(), AT_FDCWD, passing.c_str(), AT_SYMLINK_FOLLOW)) {
        if (errno != EEXIST || (unlink(passing.c_str()) != 0 && errno != ENOENT))
            return fromErrno(errno);
    }
    // It is gone when somebody else has just replaced the same file, which is then the newer one.
    if (rename(passing.c_str(), target.c_str()) == 0 || errno == ENOENT)
        return Error::None;
    const ErrorCode error = fromErrno(errno);
    unlink(passing.c_str());
    return error;
}

ErrorCode writeAll(int file, std::string_view content) {
    while (!content.empty()) {
        const ssize_t count = write(file, content.data(), content.size());
        if (count < 0 && errno != EINTR)
            return fromErrno(errno);
        if (count > 0)
            content.remove_prefix(count);
    }
    return Error::None;
}

// Gives a new file the mode and the owner of the one that it replaces.
ErrorCode copyAccess(const struct stat& old, int file) {
    if (currentUid() == 0 && fchown(file, old.st_uid, old.st_gid) != 0)
        return fromErrno(errno);
    return fchmod(file, old.st_mode & 0777) == 0 ? 0 : fromErrno(errno);
}

}  // namespace

std::string folder(Folder which) {
    const User user = currentUser();
    const std::string home = user.home.ends_with('/') ? user.home : user.home + "/";
    switch (which) {
        case Folder::Home:
            return home;
        case Folder::Desktop:
            return desktopOf(home);
        case Folder::Temp:
            return makeFolder(userRoot(user.uid) + "tmp/", 0700);
        case Folder::UserData:
            return makeFolder(userRoot(user.uid) + "data/", 0700);
        case Folder::CommonData:
            return makeFolder(machineRoot() + "common/", 0755);
        case Folder::Configuration: {
            const std::string path = systemPath("/etc/harlen/");
            std::error_code unreadable;
            return fs::is_directory(path, unreadable) ? path : "/";
        }
        case Folder::Programs:
            return programsFolder();
        case Folder::Firefox:
            return home + ".mozilla/firefox/";
    }
    return "/";
}

std::FILE* openStream(const std::string& path, const char* mode) {
    const bool reads = *mode == 'r', appends = *mode == 'a';
    int flags = O_CLOEXEC | O_NONBLOCK;
    flags |= strchr(mode, '+') ? O_RDWR : reads ? O_RDONLY : O_WRONLY;
    flags |= reads ? 0 : O_CREAT | (appends ? O_APPEND : O_TRUNC);
    const int file = open(path.c_str(), flags, 0666);
    return file < 0 ? nullptr : fdopen(file, mode);
}

Result<std::string> readFile(const std::string& path, int flags, size_t largest) {
    const Descriptor file(open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK | flags));
    if (!file && errno == ELOOP && flags & O_NOFOLLOW)
        return Failure{Error::BadParameter};
    struct stat status;
    if (!file || fstat(file.get(), &status) != 0)
        return Failure{fromErrno(errno)};
    if (!S_ISREG(status.st_mode))
        return Failure{Error::BadParameter};

    std::string text;
    char buffer[16384];
    while (const ssize_t count = read(file.get(), buffer, sizeof buffer)) {
        if (count < 0 && errno == EINTR)
            continue;
        if (count < 0)
            return Failure{fromErrno(errno)};
        text.append(buffer, count);
        if (text.size() > largest)
            return Failure{Error::TooLarge};
    }
    return text;
}

bool isPrivateFolder(const std::string& path) {
    struct stat status;
    return lstat(path.c_str(), &status) == 0 && S_ISDIR(status.st_mode) &&
           status.st_uid == geteuid() && !(status.st_mode & (S_IWGRP | S_IWOTH));
}

ErrorCode replaceFile(std::string_view path, std::string_view content, const AccessRule& rule) {
    const std::string target(path);
    const std::string parent = target.substr(0, target.rfind('/') + 1);
    const std::string directory = parent.empty() ? "." : parent;
    const std::string temporary = parent + temporaryName();

    struct stat old;
    const bool replaces = lstat(target.c_str(), &old) == 0 && S_ISREG(old.st_mode);
    // Nobody may open the file before its rule holds.
    const mode_t mode = rule.isDefault() && !replaces ? 0666 : 0600;

    // Without a name until it is complete, so that a process killed while it writes leaves no half
    // file behind. Some network file systems can't do that.
    Descriptor file(open(directory.c_str(), O_TMPFILE | O_WRONLY | O_CLOEXEC, mode));
    const bool isUnnamed = file.get() >= 0;
    if (!file && (errno == EOPNOTSUPP || errno == EISDIR))
        file = Descriptor(open(temporary.c_str(), O_CREAT | O_EXCL | O_WRONLY | O_CLOEXEC, mode));
    if (!file)
        return fromErrno(errno);

    ErrorCode error =
        rule.isDefault() ? (replaces ? copyAccess(old, file.get()) : 0) : rule.applyTo(file.get());
    if (!error)
        error = writeAll(file.get(), content);
    if (!error && fsync(file.get()) != 0)
        error = fromErrno(errno);
    if (isUnnamed)
        return error ? error : nameFile(file, target);
    if (!error && rename(temporary.c_str(), target.c_str()) != 0)
        error = fromErrno(errno);
    if (error)
        unlink(temporary.c_str());
    return error;
}

ErrorCode lockFile(int file, const Wait& wait) {
    struct flock whole = {};
    whole.l_type = (fcntl(file, F_GETFL) & O_ACCMODE) == O_RDONLY ? F_RDLCK : F_WRLCK;
    ErrorCode error = Error::None;
    const ErrorCode over = waitUntil(wait, [&](auto slice) {
        if (fcntl(file, F_OFD_SETLK, &whole) == 0)
            return true;
        if (errno != EAGAIN && errno != EACCES && errno != EINTR) {
            error = fromErrno(errno);
            return true;
        }
        // Short, or somebody who takes it again and again leaves us no gap.
        std::this_thread::sleep_for(std::min(slice, std::chrono::milliseconds(2)));
        return false;
    });
    return error ? error : over;
}

Result<FileLock> FileLock::take(std::string_view path, Wait wait) {
    const std::string name(path);
    Descriptor file(
        open(name.c_str(), O_CREAT | O_RDWR | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK, 0600));
    if (!file)
        return Failure{fromErrno(errno)};
    if (const ErrorCode error = lockFile(file.get(), wait))
        return Failure{error};
    return FileLock(std::move(file));
}

}  // namespace host
