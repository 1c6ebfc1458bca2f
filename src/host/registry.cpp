#include "host/registry.h"

#include <algorithm>
#include <cstdio>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <ranges>
#include <set>

#include "host/files.h"
#include "host/hive.h"
#include "host/root.h"
#include "host/user.h"

namespace host {

namespace {

using KeyPath = std::vector<std::string>;

KeyPath split(std::string_view path) {
    KeyPath names = splitAny(path, "\\");
    std::erase(names, "");
    return names;
}

// Somebody else wrote them, so they may cost only so much.
constexpr size_t largestUserHive = 1 << 20, largestMachineHive = 16 << 20;

// Other users' hives by the name that this process has given them.
struct Mounts {
    std::mutex mutex;
    std::map<std::string, std::shared_ptr<HiveKey>, IgnoreCase> hives;
};

Mounts& mounts() {
    static Mounts& instance = *new Mounts;
    return instance;
}

const KeyPath& profileList() {
    static const KeyPath& path =
        *new KeyPath(split(R"(SOFTWARE\Microsoft\Windows NT\CurrentVersion\ProfileList)"));
    return path;
}

// Answered, not stored: the ids of all who use this machine or, for a path below the list, the
// profile of one. Whether there is anything in a profile isn't looked up, as a home may lie on a
// server that hangs.
HiveKey profiles(HiveKey::Path path) {
    HiveKey machine;
    HiveKey& list = machine.make(profileList());
    if (path.size() == profileList().size()) {
        for (const User& user : recentUsers())
            list.keys[userId(user.uid)];
        return machine;
    }
    const std::string& id = path[profileList().size()];
    if (const auto user = userFromId(id)) {
        std::string folder = userRoot(user->uid);
        folder.pop_back();
        list.keys[id].values["ProfileImagePath"] = {1, folder};
    }
    return machine;
}

// The names below Hive::Users.
HiveKey userHives() {
    HiveKey list;
    list.keys[userId(currentUid())];
    std::lock_guard lock(mounts().mutex);
    for (const auto& [name, hive] : mounts().hives)
        list.keys[name];
    return list;
}

// A hive while one call looks at it or changes it.
//
// Keys of the machine that are restricted to their owner lie in a file of their own, at the same
// path. Keys above them can be in both files and then count as open.
class Hives {
public:
    explicit Hives(const HiveFiles& files) : m_files(files) {}

    ErrorCode read() {
        if (m_files.mounted)
            return Error::None;
        if (const ErrorCode error = loadOpen())
            return error;
        const ErrorCode error = loadRestricted();
        return error == Error::NotAllowed ? 0 : error;  // to other users these keys are missing
    }

    ErrorCode lockAndLoad() {
        if (!m_files.writable)
            return Error::NotAllowed;
        // A user can hold the lock of his own hive for as long as he likes.
        auto lock = FileLock::take(m_files.open + ".lock", Wait{std::chrono::seconds(10)});
        if (!lock)
            return lock.code();
        m_lock = *std::move(lock);
        const ErrorCode error = loadOpen();
        return error ? error : loadRestricted();
    }

    ErrorCode store() {
        if (!isMachine())
            return m_open.store(AccessRule::ownerOnly());
        const ErrorCode error = m_restricted.store(AccessRule::ownerOnly());
        return error ? error : m_open.store(AccessRule::localUsers());
    }

    bool isMachine() const { return !m_files.restricted.empty(); }
    HiveKey& open() { return m_files.mounted ? *m_files.mounted : m_open.root; }
    HiveKey& restricted() { return m_restricted.root; }

    HiveKey* find(HiveKey::Path path) {
        HiveKey* key = open().find(path);
        return key ? key : restricted().find(path);
    }

    // What is made below a restricted key is restricted, too.
    void make(HiveKey::Path path) {
        size_t present = path.size();
        while (!find(path.first(present)))
            --present;
        (open().find(path.first(present)) ? open() : restricted()).make(path);
    }

private:
    ErrorCode loadOpen() {
        return load(m_open, m_files.open, isMachine() ? largestMachineHive : largestUserHive);
    }
    ErrorCode loadRestricted() {
        return isMachine() ? load(m_restricted, m_files.restricted, largestMachineHive) : 0;
    }
    // A missing file is an empty hive, and a damaged one gives way to a change.
    ErrorCode load(HiveFile& hive, const std::string& file, size_t largest) {
        ErrorCode error = hive.load(file, largest);
        if (error == Error::DamagedStore && m_lock &&
            std::rename(file.c_str(), (file + ".damaged").c_str()) == 0)
            error = hive.load(file, largest);
        return error == Error::NotFound ? 0 : error;
    }

    const HiveFiles& m_files;
    HiveFile m_open, m_restricted;
    std::optional<FileLock> m_lock;
};

// NotFound: there is no such key, or `change` hasn't found in it what it was for.
ErrorCode changeKey(const HiveFiles& files, HiveKey::Path path,
                    const std::function<bool(HiveKey&)>& change) {
    Hives hives(files);
    if (const ErrorCode error = hives.lockAndLoad())
        return error;
    HiveKey* const key = hives.find(path);
    return key && change(*key) ? hives.store() : Error::NotFound;
}

HiveFiles usersHive() {
    return {userRoot(currentUid()) + "NTUSER.DAT", "", true};
}

// The files behind a path, which loses the name of a user's hive. Those below Hive::Users can
// only be read: they may belong to somebody else.
Result<HiveFiles> filesOf(Hive hive, KeyPath& path) {
    if (hive == Hive::LocalMachine) {
        HiveKey wanted;
        wanted.make(path);
        if (wanted.find(profileList()))
            return HiveFiles{.mounted = std::make_shared<HiveKey>(profiles(path))};
        const std::string root = machineRoot();
        return HiveFiles{root + "registry.json", root + "registry-private.json", true};
    }
    if (hive == Hive::CurrentUser)
        return usersHive();
    if (path.empty())
        return HiveFiles{.mounted = std::make_shared<HiveKey>(userHives())};

    const std::string name = path.front();
    path.erase(path.begin());
    if (name == userId(currentUid()))
        return HiveFiles{usersHive().open, "", false};
    std::lock_guard lock(mounts().mutex);
    const auto mounted = mounts().hives.find(name);
    if (mounted == mounts().hives.end())
        return Failure{Error::NotFound};
    return HiveFiles{"", "", false, mounted->second};
}

}  // namespace

RegistryKey::RegistryKey(HiveFiles files, std::vector<std::string> path)
    : m_files(std::move(files)), m_path(std::move(path)) {}

Result<RegistryKey> RegistryKey::open(Hive hive, std::string_view path, Open how) {
    KeyPath names = split(path);
    auto files = filesOf(hive, names);
    if (!files)
        return Failure{files.code()};
    if (how == Open::Read)
        files->writable = false;

    Hives hives(*files);
    if (const ErrorCode error = how == Open::Read ? hives.read() : hives.lockAndLoad())
        return Failure{error};
    if (how == Open::Create) {
        hives.make(names);
        if (const ErrorCode error = hives.store())
            return Failure{error};
    }
    if (!hives.find(names))
        return Failure{Error::NotFound};
    return RegistryKey(*std::move(files), std::move(names));
}

Result<RegistryValue> RegistryKey::value(std::string_view name) const {
    Hives hives(m_files);
    if (const ErrorCode error = hives.read())
        return Failure{error};
    if (const HiveKey* key = hives.find(m_path)) {
        if (const auto found = key->values.find(name); found != key->values.end())
            return found->second;
    }
    return Failure{Error::NotFound};
}

std::vector<std::string> RegistryKey::valueNames() const {
    Hives hives(m_files);
    std::vector<std::string> names;
    if (hives.read() != 0)
        return names;
    if (const HiveKey* key = hives.find(m_path))
        std::ranges::copy(std::views::keys(key->values), std::back_inserter(names));
    return names;
}

std::vector<std::string> RegistryKey::keyNames() const {
    Hives hives(m_files);
    std::set<std::string, IgnoreCase> names;
    if (hives.read() != 0)
        return {};
    for (HiveKey* root : {&hives.open(), &hives.restricted()}) {
        if (const HiveKey* key = root->find(m_path))
            std::ranges::copy(std::views::keys(key->keys), std::inserter(names, names.end()));
    }
    return {names.begin(), names.end()};
}

ErrorCode RegistryKey::setValue(std::string_view name, const RegistryValue& value) {
    return changeKey(m_files, m_path, [&](HiveKey& key) {
        key.values[std::string(name)] = value;
        return true;
    });
}

ErrorCode RegistryKey::removeValue(std::string_view name) {
    return changeKey(m_files, m_path,
                     [&](HiveKey& key) { return key.values.erase(std::string(name)) != 0; });
}

ErrorCode RegistryKey::removeKey(std::string_view name) {
    const KeyPath below = split(name);
    if (below.empty())
        return Error::BadParameter;
    KeyPath path = m_path;
    path.insert(path.end(), below.begin(), below.end());

    Hives hives(m_files);
    if (const ErrorCode error = hives.lockAndLoad())
        return error;
    const bool wasOpen = hives.open().remove(path);
    const bool wasRestricted = hives.restricted().remove(path);
    return wasOpen || wasRestricted ? hives.store() : Error::NotFound;
}

ErrorCode RegistryKey::restrict(const AccessRule& rule) {
    if (rule.isDefault())
        return Error::None;
    Hives hives(m_files);
    if (const ErrorCode error = hives.lockAndLoad())
        return error;
    if (!hives.isMachine())
        return Error::None;  // only its user can read it anyway

    const HiveKey* key = hives.find(m_path);
    if (!key)
        return Error::NotFound;
    const bool isRestricted = !hives.open().find(m_path);
    if (isRestricted == rule.isOwnerOnly())
        return Error::None;
    if (m_path.empty())
        return Error::BadParameter;

    HiveKey& from = isRestricted ? hives.restricted() : hives.open();
    HiveKey& to = isRestricted ? hives.open() : hives.restricted();
    // Stored in both places first: whatever happens in between, nothing is lost.
    to.make(m_path).add(*key);
    if (const ErrorCode error = hives.store())
        return error;
    from.remove(m_path);
    return hives.store();
}

ErrorCode mountHive(std::string_view name, std::string_view file) {
    HiveFile hive;
    if (const ErrorCode error = hive.load(std::string(file), largestUserHive))
        return error;
    std::lock_guard lock(mounts().mutex);
    const auto [mounted, isNew] = mounts().hives.try_emplace(std::string(name));
    if (!isNew)
        return Error::Exists;
    mounted->second = std::make_shared<HiveKey>(std::move(hive.root));
    return Error::None;
}

ErrorCode unmountHive(std::string_view name) {
    std::lock_guard lock(mounts().mutex);
    return mounts().hives.erase(std::string(name)) ? Error::None : Error::NotFound;
}

}  // namespace host
