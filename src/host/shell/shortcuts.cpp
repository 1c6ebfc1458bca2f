#include "host/shell/shortcuts.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <limits>

#include "host/files.h"
#include "host/process.h"
#include "host/root.h"
#include "host/user.h"

namespace host {

namespace fs = std::filesystem;

namespace {

using Arguments = std::vector<std::string>;

// A text as the value of a key. Without this a line feed would begin another key.
std::string escaped(std::string_view text) {
    constexpr std::string_view special = "\n\r\t\\", letters = "nrt\\";
    std::string value;
    for (const char c : text) {
        const size_t which = special.find(c);
        value += which == special.npos ? std::string{c} : std::string{'\\', letters[which]};
    }
    return value;
}

// By the rules for Exec, where "%" begins a place-holder.
std::string inQuotes(std::string_view argument) {
    std::string text = "\"";
    for (const char c : argument) {
        if (c == '%')
            text += '%';
        else if (std::string_view("\"`$\\").find(c) != std::string_view::npos)
            text += '\\';
        text += c;
    }
    return text + '"';
}

// Quotes only what needs it: on small desktops links are opened by xdg-open itself, and that finds
// no program in quotes.
std::string commandLine(const Arguments& arguments) {
    constexpr std::string_view reserved = " \t\n\"'\\><~|&;$*?#()`%";
    std::string line;
    for (const std::string& argument : arguments) {
        const bool isPlain = !argument.empty() && argument.find_first_of(reserved) == argument.npos;
        line += (line.empty() ? "" : " ") + (isPlain ? argument : inQuotes(argument));
    }
    return line;
}

bool isFileName(std::string_view name) {
    return !name.empty() && name != "." && name != ".." &&
           name.find_first_of(std::string_view("/\\\0", 3)) == name.npos;
}

std::string menu(bool isForAllUsers) {
    if (isForAllUsers)
        return systemPath("/usr/share/applications/");
    const std::string data = fromEnvironment("XDG_DATA_HOME");
    if (data.starts_with('/') && currentUid() == geteuid())
        return data + "/applications/";
    return folder(Folder::Home) + ".local/share/applications/";
}

std::string sharedDesktop() {
    return machineRoot() + "desktop/";
}

std::string folderOf(const ShortcutPlace& place) {
    if (place.isDesktop)
        return place.isForAllUsers ? sharedDesktop() : folder(Folder::Desktop);
    return menu(place.isForAllUsers) + (place.folder.empty() ? "" : place.folder + "/");
}

// Others may have entries of the same title there.
Result<std::string> pathOf(std::string_view title, const ShortcutPlace& place) {
    if (!isFileName(title) || (!place.folder.empty() && !isFileName(place.folder)))
        return Failure{Error::BadName};
    return folderOf(place).append("harlen-").append(title).append(".desktop");
}

// Xfce, LXQt and the icons that GNOME can have don't just start what is on the desktop, until the
// user has it written down that he trusts it, for Xfce this very content.
void trust(const std::string& entry) {
    const auto mark = [&](const std::string& name, const std::string& value) {
        // Who keeps it runs for the user, and may not answer.
        const auto done = run({"timeout", "-s", "KILL", "5", "gio", "set", "-t", "string", entry,
                               "metadata::" + name, value});
        return done && done->exitCode == 0;
    };
    const auto sum = run({"sha256sum", "-z", entry});
    if (!sum || !mark("xfce-exe-checksum", sum->text.substr(0, 64)) || !mark("trust", "true") ||
        !mark("trusted", "true"))
        return;
    // LXQt reads the mark only of what has changed since.
    utimensat(AT_FDCWD, entry.c_str(), nullptr, AT_SYMLINK_NOFOLLOW);
}

void removeDeadLinks() {
    const std::string desktop = folder(Folder::Desktop);
    std::error_code ignored;
    for (const std::string& name : namesIn(desktop)) {
        const std::string target = fs::read_symlink(desktop + name, ignored);
        if (target.starts_with(sharedDesktop()) && !fs::exists(target, ignored))
            fs::remove(desktop + name, ignored);
    }
}

void linkSharedDesktop() {
    const std::string desktop = folder(Folder::Desktop);
    std::error_code ignored;
    // A file of the user's that has the same name stays.
    for (const std::string& name : namesIn(sharedDesktop())) {
        const std::string entry = sharedDesktop() + name, link = desktop + name;
        fs::create_symlink(entry, link, ignored);
        if (fs::read_symlink(link, ignored) == entry) {
            trust(entry);  // Xfce's file manager asks about what the link leads to
            trust(link);
        }
    }
}

ErrorCode write(const std::string& path, const std::string& entry) {
    std::error_code error;
    fs::create_directories(fs::path(path).parent_path(), error);
    if (fs::is_symlink(path, error))  // to the one for all users
        fs::remove(path, error);
    // KDE on Wayland lets a program copy the screen if the entry asks for it that starts it, and of
    // several it looks at any one.
    constexpr auto rights = "X-KDE-DBUS-Restricted-Interfaces=org.kde.KWin.ScreenShot2\n";
    return replaceFile(path, "[Desktop Entry]\nType=Application\n" + entry + rights,
                       AccessRule::localUsers());
}

ErrorCode remove(const std::string& path) {
    return unlink(path.c_str()) == 0 ? Error::None : fromErrno(errno);
}

// Changes the entry of a scheme, given its path, and then the list that is made from the entries:
// there desktops look schemes up. Without desktops nobody has the program that makes it.
ErrorCode changeScheme(std::string_view scheme, bool isForAllUsers,
                       const std::function<ErrorCode(const std::string& path)>& change) {
    if (scheme.empty() ||
        scheme.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789+-.") != scheme.npos)
        return Error::BadName;
    const std::string folder = menu(isForAllUsers);
    if (const ErrorCode error = change(folder + "harlen-url-" + std::string(scheme) + ".desktop"))
        return error;
    [[maybe_unused]] const auto done = run({"update-desktop-database", folder});
    return Error::None;
}

}  // namespace

ErrorCode createShortcut(std::string_view title, std::string_view icon, const Arguments& arguments,
                         const ShortcutPlace& place) {
    const auto path = pathOf(title, place);
    if (!path)
        return path.code();
    const ErrorCode error = write(*path, "Name=" + escaped(title) + "\nIcon=" + escaped(icon) +
                                             "\nCategories=Network;RemoteAccess;\nExec=" +
                                             escaped(commandLine(arguments)) + "\n");
    if (error || !place.isDesktop)
        return error;
    // Desktops start only what is executable.
    if (chmod(path->c_str(), 0755) != 0)
        return fromErrno(errno);
    if (!place.isForAllUsers)
        trust(*path);
    return Error::None;
}

ErrorCode removeShortcut(std::string_view title, const ShortcutPlace& place) {
    const auto path = pathOf(title, place);
    if (!path)
        return path.code();
    const ErrorCode error = remove(*path);
    if (error != Error::NotFound)
        return error;
    // Earlier versions named the file by the title alone, and quoted every argument.
    const std::string earlier = folderOf(place).append(title).append(".desktop");
    const auto entry = readFile(earlier, 0, 1 << 20);
    const auto program = programOf(getpid());
    const bool isOurs =
        entry && program && entry->find("\nExec=" + escaped(inQuotes(*program))) != entry->npos;
    return isOurs ? remove(earlier) : error;
}

void followSharedDesktop() {
    static fs::file_time_type last;
    std::error_code missing;
    if (const auto now = fs::last_write_time(sharedDesktop(), missing); now != last) {
        last = now;
        removeDeadLinks();
        linkSharedDesktop();
    }
}

void clearHomes() {
    for (const User& user : recentUsers(std::numeric_limits<size_t>::max())) {
        const ActingAs him(user);
        removeDeadLinks();
        tidyUserRoot();
    }
}

ErrorCode registerUrlScheme(std::string_view scheme, std::string_view title,
                            const Arguments& arguments, bool isForAllUsers) {
    return changeScheme(scheme, isForAllUsers, [&](const std::string& path) {
        return write(
            path, "Name=" + escaped(title) + "\nNoDisplay=true\nMimeType=x-scheme-handler/" +
                      std::string(scheme) + ";\nExec=" + escaped(commandLine(arguments)) + " %u\n");
    });
}

ErrorCode removeUrlScheme(std::string_view scheme, bool isForAllUsers) {
    return changeScheme(scheme, isForAllUsers, remove);
}

Result<pid_t> openTarget(std::string_view target, const Arguments& arguments) {
    if (const auto forced = forcedFailure("shell.open"))
        return Failure{*forced};
    const std::string name(target);
    std::error_code error;
    const bool isFile = fs::exists(name, error);
    // Else a file might pass for an option or for a program of the system.
    const std::string path = isFile ? fs::absolute(name, error).string() : name;
    if (isFile && !fs::is_directory(path, error) && access(path.c_str(), X_OK) == 0) {
        Arguments command = arguments;
        command.insert(command.begin(), path);
        return startDetached(command);
    }
    if (name.starts_with('-') && !isFile)
        return Failure{Error::NotFound};
    const auto opener = startDetached({"xdg-open", path});
    return opener.code() == Error::NotFound ? Failure{Error::NoProgramForTarget} : opener;
}

}  // namespace host
