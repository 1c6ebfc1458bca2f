#include "host/disks.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <mutex>
#include <optional>
#include <set>
#include <utility>
#include <vector>

#include "host/aside.h"
#include "host/files.h"
#include "host/root.h"
#include "text/strings.h"

namespace host {

namespace {

namespace fs = std::filesystem;

struct Mount {
    uint64_t id = 0;
    std::string point, type, source;
};

// "a\040b", as blanks separate the fields. Some systems leave a backslash of a name as it is.
std::string unescaped(std::string_view field) {
    std::string text;
    while (!field.empty()) {
        const bool isCode = field[0] == '\\' && field.size() > 3;
        const auto code = isCode ? wholeNumber<uint8_t>(field.substr(1, 3), 8) : std::nullopt;
        text += code ? char(*code) : field[0];
        field.remove_prefix(code ? 4 : 1);
    }
    return text;
}

// 36 35 98:0 /folder /mnt rw,noatime master:1 - ext3 /dev/sda1 rw
std::vector<Mount> allMounts() {
    std::vector<Mount> mounts;
    for (const std::string& line : linesOf(systemPath("/proc/self/mountinfo"))) {
        const std::vector<std::string> fields = splitAny(line, " ");
        const auto separator = std::ranges::find(fields, "-");
        if (separator - fields.begin() > 5 && fields.end() - separator > 2)
            mounts.push_back({wholeNumber<uint64_t>(fields[0]).value_or(0), unescaped(fields[4]),
                              separator[1], unescaped(separator[2])});
    }
    return mounts;
}

// Also asks the disks that an encrypted or combined one lies on.
bool isRemovable(const fs::path& device) {
    for (const char* file : {"removable", "../removable"}) {  // the latter for a partition
        if (const auto flag = readFile(device / file); flag && flag->starts_with('1'))
            return true;
    }
    std::error_code hasNone;
    return std::ranges::any_of(fs::directory_iterator(device / "slaves", hasNone), isRemovable);
}

bool isFixedDisk(const Mount& mount) {
    if (mount.type == "zfs")  // but no snapshot, "pool/home@monday"
        return mount.source.find('@') == mount.source.npos;
    const auto isAt = [&](const char* start) { return mount.source.starts_with(start); };
    // Users name the source of what their own programs mount as they like.
    const bool isProgram = mount.type == "fuse" || mount.type.starts_with("fuse.");
    if (!isAt("/dev/") || isAt("/dev/loop") || isAt("/dev/sr") || isProgram)
        return false;
    std::error_code isGone;
    const fs::path device = fs::canonical(mount.source, isGone);
    return !isRemovable(systemPath("/sys/class/block/") +
                        (isGone ? fs::path(mount.source) : device).filename().string());
}

// The file systems of ZFS, such as "pool/home", share the space of their pool.
std::string diskOf(const Mount& mount) {
    return mount.type == "zfs" ? mount.source.substr(0, mount.source.find('/')) : mount.source;
}

// By their disks. One is often mounted at several places, in containers also on single files.
std::map<std::string, std::vector<Mount>> fixedDisks() {
    std::map<std::string, std::vector<Mount>> disks;
    for (Mount& mount : allMounts()) {
        const bool isRoot = mount.point == "/";
        if (!isRoot && !isFixedDisk(mount))
            continue;
        std::vector<Mount>& places = disks[diskOf(mount)];
        places.insert(isRoot ? places.begin() : places.end(), std::move(mount));
    }
    return disks;
}

using Usage = std::pair<std::string, std::string>;  // mount point and percent

std::optional<Usage> usageOf(const std::vector<Mount>& places) {
    std::set<std::string> counted;
    std::string first;
    uint64_t used = 0, free = 0;
    for (const Mount& mount : places) {
        const char* const path = mount.point.c_str();
        struct statx found;
        struct statvfs space;
        if (counted.contains(mount.source) ||
            statx(AT_FDCWD, path, 0, STATX_TYPE | STATX_MNT_ID, &found) != 0 ||
            !S_ISDIR(found.stx_mode) || found.stx_mnt_id != mount.id ||
            statvfs(path, &space) != 0 || space.f_blocks == 0)
            continue;
        counted.insert(mount.source);
        if (first.empty())
            first = mount.point;
        // What is kept for root is neither used nor free.
        used += (space.f_blocks - space.f_bfree) * space.f_frsize;
        // All in a pool have the same space free, or less by a quota.
        free = std::max(free, space.f_bavail * space.f_frsize);
    }
    const uint64_t all = used + free;
    if (all == 0)
        return std::nullopt;
    return Usage(first, std::to_string((100 * used + all - 1) / all));  // a part counts as one
}

}  // namespace

std::map<std::string, std::string> fixedDrives() {
    std::map<std::string, std::string> drives;
    if (const auto set = fact<std::map<std::string, int>>("drives")) {
        for (const auto& [mountPoint, used] : *set)
            drives[mountPoint] = std::to_string(used);
        return drives;
    }

    using Answers = std::map<std::string, std::future<std::optional<Usage>>>;
    static std::mutex& mutex = *new std::mutex;
    static Answers& late = *new Answers;
    const std::lock_guard lock(mutex);
    std::erase_if(late, [](const auto& disk) { return isAnswered(disk.second); });

    Answers asked;
    for (auto& [disk, places] : fixedDisks()) {
        if (!late.contains(disk))
            asked[disk] = callAside([places = std::move(places)] { return usageOf(places); });
    }
    const Waiting waiting(Wait{std::chrono::seconds(1)});
    for (auto& [disk, answer] : asked) {
        const auto usage = answerOf(answer, waiting);
        if (!usage)
            late[disk] = std::move(answer);
        else if (*usage)
            drives.insert(**usage);
    }
    return drives;
}

}  // namespace host
