#include "host/removals.h"

#include <fcntl.h>

#include <filesystem>
#include <functional>
#include <map>
#include <string>

#include "host/files.h"
#include "host/machine.h"
#include "host/root.h"
#include "host/user.h"
#include "text/json.h"

namespace host {

namespace fs = std::filesystem;

namespace {

// What waits for its removal, each path with the start of the machine in which it was noted.
using Paths = std::map<std::string, std::string>;

// Changes the service's list for root, else one of the user's own.
ErrorCode changeList(const std::function<void(Paths&)>& change) {
    const std::string folder = currentUid() == 0 ? machineRoot() : userRoot(currentUid());
    const std::string file = folder + "removals.json";
    const auto lock = FileLock::take(file + ".lock", Wait{std::chrono::seconds(10)});
    if (!lock)
        return lock.code();
    const auto text = readFile(file, O_NOFOLLOW);
    if (!text && text.code() != Error::NotFound)
        return text.code();
    Paths paths;
    try {
        parseJson(text ? *text : "{}").get_to(paths);
    } catch (const nlohmann::json::exception&) {  // damaged
    }
    const Paths before = paths;
    change(paths);
    if (paths == before)
        return Error::None;
    try {
        return replaceFile(file, nlohmann::json(paths).dump(), AccessRule::ownerOnly());
    } catch (const nlohmann::json::exception&) {  // a name that isn't UTF-8
        return Error::BadName;
    }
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

// Whether the path needs no further try.
bool removeNow(const fs::path& path) {
    const Descriptor parent = openWithoutLinks(path.parent_path());
    std::error_code error;
    if (parent)
        fs::remove_all(fs::path("/proc/self/fd") / std::to_string(parent.get()) / path.filename(),
                       error);
    return !error;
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

    return changeList([&](Paths& paths) { paths[parent / entry.filename()] = bootId(); });
}

void finishRemovals() {
    changeList([now = bootId()](Paths& paths) {
        std::erase_if(paths, [&](const auto& entry) {
            const auto& [path, boot] = entry;
            return boot != now && removeNow(path);
        });
    });
}

}  // namespace host
