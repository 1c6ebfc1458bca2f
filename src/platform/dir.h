#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "platform/file_perms.h"
#include "platform/path.h"

// A folder. Its path ends with "/", unless it is empty.
//
//     CPath log = CEnvironment::GetTempDir() / "job_runner.log";
//
// What can't be removed now is removed at the next start of the service or a user interface.
// Links are removed, never followed, also when somebody puts them there meanwhile.
class CDir : public CPath {
public:
    CDir() = default;
    CDir(const CPath& path);
    template <std::convertible_to<std::string_view> Text>
    CDir(const Text& path) : CDir(CPath(path)) {}

    CPath operator/(std::string_view name) const { return path() + std::string(name); }

    // With the folders above it that are missing; all new ones get the rule. 0, also when it is
    // there already, or an errno.
    int create(const FilePerms& perms = {}) const;

    // Only an empty folder. With `later` one that can't be removed now goes at the next start, with
    // what it holds by then, which counts as success. 0 or an errno.
    int remove(bool later = false) const;
    void removeTree() const;
    // Removes what the folder holds, or those entries whose name passes, and keeps the folder.
    void removeTreeFiltered(const std::function<bool(const std::string& name)>& filter = {}) const;
    // Leaves the folder alone until the next start.
    void rmdirOnReboot() const;

    // Makes it the working directory of the process.
    bool chdir() const;
};

std::string getCurrentWorkingDir();
