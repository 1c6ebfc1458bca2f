#include "host/removals.h"

#include <fcntl.h>

#include <filesystem>
#include <map>
#include <string>

#include "host/files.h"
#include "host/root.h"
#include "host/user.h"
#include "text/json.h"

namespace host {

namespace fs = std::filesystem;

namespace {

// What waits for its removal, each path with the start of the machine in which it was noted: the
// service's list for root, else one of the user's own.
class Removals {
public:
    using Paths = std::map<std::string, std::string>;

    Removals()
        : m_file((currentUid() == 0 ? machineRoot() : userRoot(currentUid())) + "removals.json"),
          m_lock(FileLock::take(m_file + ".lock", Wait{std::chrono::seconds(10)})) {}

    Result<Paths> load() const {
        if (!m_lock)
            return Failure{m_lock.code()};
        const auto text = readFile(m_file, O_NOFOLLOW);
        if (!text && text.code() != Error::NotFound)
            return Failure{text.code()};
        const auto list = parseJson(text ? *text : "{}");
        Paths paths;
        if (!list.is_object())
            return paths;
        for (const auto& [path, boot] : list.items()) {
            if (boot.is_string())
                paths[path] = boot;
        }
        return paths;
    }

    ErrorCode store(const Paths& paths) const {
        std::string list;
        try {
            list = nlohmann::json(paths).dump();
        } catch (const nlohmann::json::exception&) {  // a name that isn't UTF-8
            return Error::BadName;
        }
        return replaceFile(m_file, list, AccessRule::ownerOnly());
    }

private:
    std::string m_file;
    Result<FileLock> m_lock;
};

// Another one after every start of the machine.
std::string bootId() {
    const auto id = readFile(systemPath("/proc/sys/kernel/random/boot_id"));
    return id ? *id : "";
}

// Opens a folder only when none of the path's parts is a link: the path was noted some time ago,
// and someone may have put a link to another folder there since.
Descriptor openWithoutLinks(const fs::path& folder) {
    Descriptor at(open("/", O_PATH | O_DIRECTORY | O_CLOEXEC));
    for (const auto& part : folder.relative_path()) {
        if (!at)
            break;
        at = Descriptor(
            openat(at.get(), part.c_str(), O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    }
    return at;
}

}  // namespace

ErrorCode removeLater(std::string_view path) {
    std::error_code error;
    fs::path entry = fs::absolute(path, error).lexically_normal();
    if (!entry.has_filename())
        entry = entry.parent_path();
    const fs::path parent = fs::canonical(entry.parent_path(), error);
    if (error)
        return fromErrno(error.value());

    const Removals removals;
    auto paths = removals.load();
    if (!paths)
        return paths.code();
    (*paths)[parent / entry.filename()] = bootId();
    return removals.store(*paths);
}

void finishRemovals() {
    const Removals removals;
    const auto paths = removals.load();
    if (!paths)
        return;
    const std::string now = bootId();
    Removals::Paths remaining;
    for (const auto& [path, boot] : *paths) {
        if (boot == now) {
            remaining[path] = boot;
            continue;
        }
        const fs::path entry(path);
        const Descriptor parent = openWithoutLinks(entry.parent_path());
        if (!parent)
            continue;
        std::error_code error;
        const fs::path folder = "/proc/self/fd/" + std::to_string(parent.get());
        fs::remove_all(folder / entry.filename(), error);
        if (error)
            remaining[path] = boot;
    }
    if (remaining != *paths)
        removals.store(remaining);
}

}  // namespace host
