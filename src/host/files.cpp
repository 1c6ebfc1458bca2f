#include "host/files.h"

#include <fcntl.h>
#include <linux/openat2.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <filesystem>
#include <random>
#include <thread>

#include "host/root.h"
#include "host/secure_memory.h"
#include "host/user.h"
#include "text/strings.h"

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

// Names what is open, wherever it lies by now.
fs::path pathOf(const Descriptor& file) {
    return "/proc/self/fd/" + std::to_string(file.get());
}

// Doesn't open the file, as some devices do things as soon as they are opened.
//
// What a user has named, for whom this thread acts, may be a link through /proc into a view of the
// disks of his own. There he can keep whoever looks for ever, and no kill ends that.
Descriptor find(const std::string& path, int flags) {
    flags |= O_PATH | O_CLOEXEC;
    if (currentUid() == geteuid())
        return Descriptor(open(path.c_str(), flags));
    open_how how = {.flags = uint64_t(flags), .mode = 0, .resolve = RESOLVE_NO_MAGICLINKS};
    return Descriptor(int(syscall(SYS_openat2, AT_FDCWD, path.c_str(), &how, sizeof how)));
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

// Gives a new file the owner of the one that it replaces, and nobody more rights than he had.
ErrorCode copyAccess(const std::string& path, const struct stat& old, int file) {
    const bool isRoot = currentUid() == 0;
    const bool isSameGroup = fchown(file, isRoot ? old.st_uid : uid_t(-1), old.st_gid) == 0;
    if (isRoot && !isSameGroup)
        return fromErrno(errno);
    // Where single users have rights of their own, the mode shows the most that any of them has as
    // the group's. The folder may have given some to the new file, too.
    constexpr auto list = "system.posix_acl_access";
    char rights[4096];
    const ssize_t size = getxattr(path.c_str(), list, rights, sizeof rights);
    if (size > 0 && isSameGroup)
        return fsetxattr(file, list, rights, size_t(size), 0) == 0 ? 0 : fromErrno(errno);
    fremovexattr(file, list);
    return fchmod(file, old.st_mode & (isSameGroup ? 0777 : 0707)) == 0 ? 0 : fromErrno(errno);
}

// The file that a name stands for, see replaceFile().
std::string behindLinks(std::string path) {
    constexpr int mostLinks = 40;  // as the system has it
    struct stat status;
    for (int i = 0; i < mostLinks && lstat(path.c_str(), &status) == 0 && S_ISLNK(status.st_mode) &&
                    (status.st_uid == 0 || status.st_uid == currentUid());
         ++i) {
        std::error_code error;
        const fs::path next = fs::read_symlink(path, error);
        if (error)
            break;
        path = fs::path(path).parent_path() / next;
    }
    return path;
}

std::string folderOf(const std::string& path) {
    const std::string parent = path.substr(0, path.rfind('/') + 1);
    return parent.empty() ? "." : parent;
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
    const Descriptor found = find(path, flags);
    struct stat status;
    if (!found || fstat(found.get(), &status) != 0)
        return Failure{fromErrno(errno)};
    if (!S_ISREG(status.st_mode))
        return Failure{Error::BadParameter};
    const Descriptor file(open(pathOf(found).c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    if (!file)
        return Failure{fromErrno(errno)};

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
    wipe(buffer, sizeof buffer);  // it may have held a password
    return text;
}

std::vector<std::string> linesOf(const std::string& path) {
    const auto text = readFile(path);
    return text ? splitAny(*text, "\n") : std::vector<std::string>();
}

std::vector<std::string> namesIn(const std::string& folder) {
    std::vector<std::string> names;
    std::error_code error;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end;
         entry.increment(error))
        names.push_back(entry->path().filename());
    return names;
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

std::string randomName() {
    std::random_device random;
    return std::to_string(random()) + std::to_string(random());
}

bool isPrivateFolder(const std::string& path) {
    struct stat status;
    return lstat(path.c_str(), &status) == 0 && S_ISDIR(status.st_mode) &&
           status.st_uid == geteuid() && !(status.st_mode & (S_IWGRP | S_IWOTH));
}

ErrorCode copyAccess(const Descriptor& from, const Descriptor& to) {
    struct stat status;
    return fstat(from.get(), &status) == 0 ? copyAccess(pathOf(from), status, to.get())
                                           : fromErrno(errno);
}

ErrorCode replaceFile(std::string_view path, std::string_view content, const AccessRule& rule) {
    const std::string target = behindLinks(std::string(path));
    const std::string directory = folderOf(target);
    const std::string temporary = directory + "/." + randomName() + ".tmp";

    struct stat old;
    const bool isThere = lstat(target.c_str(), &old) == 0;
    const bool replaces = isThere && S_ISREG(old.st_mode);
    // Nobody may open the file before its rule holds.
    const mode_t mode = rule.isDefault() && !isThere ? 0666 : 0600;

    // Without a name until it is complete, so that a process killed while it writes leaves no half
    // file behind. Some network file systems can't do that.
    Descriptor file(open(directory.c_str(), O_TMPFILE | O_WRONLY | O_CLOEXEC, mode));
    const bool isUnnamed = file.get() >= 0;
    if (!file && (errno == EOPNOTSUPP || errno == EISDIR))
        file = Descriptor(open(temporary.c_str(), O_CREAT | O_EXCL | O_WRONLY | O_CLOEXEC, mode));
    if (!file)
        return fromErrno(errno);

    ErrorCode error = rule.isDefault() ? (replaces ? copyAccess(target, old, file.get()) : 0)
                                       : rule.applyTo(file.get());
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

void syncFolderOf(std::string_view path) {
    const std::string folder = folderOf(behindLinks(std::string(path)));
    const Descriptor opened(open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    fsync(opened.get());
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
