#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "host/access.h"
#include "host/error.h"

// Settings that the machine's programs share, in keys that nest like folders ("Software\Vendor").
// Names ignore the case of A to Z. Every call reads the file behind the hive again, so all
// processes see each other's changes at once.
//
// Codes: NotFound, NotAllowed, DamagedStore, also for a user's hive of more than 1 MiB. The next
// change puts a damaged file aside, as "FILE.damaged", and begins a new one.
namespace host {

// Users holds one hive a user, named by his id; it can only be read.
enum class Hive { LocalMachine, CurrentUser, Users };
enum class Open { Read, Write, Create };

struct RegistryValue {
    uint32_t type;  // 1 text, 2 text with "%NAME%" references, 4 decimal number
    std::string text;
};

struct HiveKey;

// Where a hive is stored.
struct HiveFiles {
    std::string open = {};
    // For keys that only the owner may see. Empty: there is no such file.
    std::string restricted = {};
    bool writable = false;
    std::shared_ptr<HiveKey> mounted = {};  // the hive itself, which isn't read from a file
};

class RegistryKey {
public:
    static Result<RegistryKey> open(Hive hive, std::string_view path, Open how);

    Result<RegistryValue> value(std::string_view name) const;  // "": the key's default value
    std::vector<std::string> valueNames() const;
    std::vector<std::string> keyNames() const;

    ErrorCode setValue(std::string_view name, const RegistryValue& value);
    ErrorCode removeValue(std::string_view name);
    ErrorCode removeKey(std::string_view name);  // a path is fine; with all below it
    // An owner-only rule hides the key and all below it from other users.
    ErrorCode restrict(const AccessRule& rule);

private:
    RegistryKey(HiveFiles files, std::vector<std::string> path);

    HiveFiles m_files;
    std::vector<std::string> m_path;
};

// Makes another user's hive file readable below Hive::Users, for this process and as it is now.
ErrorCode mountHive(std::string_view name, std::string_view file);
ErrorCode unmountHive(std::string_view name);

}  // namespace host
