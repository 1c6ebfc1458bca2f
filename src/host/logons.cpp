#include "host/logons.h"

#include <fcntl.h>
#include <unistd.h>
#include <utmp.h>

#include <algorithm>
#include <cstring>
#include <ranges>
#include <unordered_set>

#include "host/descriptor.h"
#include "host/root.h"

namespace host {

namespace {

constexpr off_t blockSize = 1000 * off_t(sizeof(utmp));

std::vector<utmp> readBlock(int file, off_t number) {
    std::vector<utmp> records(blockSize / sizeof(utmp));
    const ssize_t size = pread(file, records.data(), blockSize, number * blockSize);
    records.resize(std::max<ssize_t>(size, 0) / sizeof(utmp));
    return records;
}

}  // namespace

std::vector<LastLogon> lastLogons(size_t most) {
    constexpr off_t mostBlocks = 100;  // of each file, which the system begins anew each month
    std::vector<LastLogon> logons;
    std::unordered_set<std::string> names;
    for (const char* const path : {"/var/log/wtmp", "/var/log/wtmp.1"}) {
        const Descriptor file(open(systemPath(path).c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
        const off_t end = file ? lseek(file.get(), 0, SEEK_END) / blockSize + 1 : 0;
        for (off_t block = end; block-- > std::max<off_t>(end - mostBlocks, 0);) {
            for (const utmp& record : readBlock(file.get(), block) | std::views::reverse) {
                if (record.ut_type != USER_PROCESS)
                    continue;
                std::string name(record.ut_user, strnlen(record.ut_user, sizeof record.ut_user));
                if (!names.insert(name).second)
                    continue;
                if (logons.size() == most)
                    return logons;
                logons.push_back({std::move(name), uint32_t(record.ut_tv.tv_sec)});
            }
        }
    }
    return logons;
}

std::string_view recordedName(std::string_view user) {
    return user.substr(0, sizeof(utmp::ut_user));
}

}  // namespace host
