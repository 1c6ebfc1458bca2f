#include "host/accounts/domain.h"
#include "host/accounts/password.h"
#include "host/files.h"
#include "host/root.h"
#include "text/json.h"
#include "text/strings.h"

namespace host {

using nlohmann::json;

namespace {

// In a lock, so that no change of others is lost.
template <class Value>
ErrorCode store(const std::string& distinguishedName, const char* key, const Value& value,
                const Wait& wait) {
    const auto lock = FileLock::take(directoryPath() + ".lock", wait);
    auto directory = readDirectory();
    if (!lock || !directory)
        return lock ? directory.code() : lock.code();
    for (json& object : (*directory)["objects"]) {
        if (object.value("distinguishedName", "") != distinguishedName)
            continue;
        object[key] = value;
        return replaceFile(directoryPath(), directory->dump());
    }
    return Error::NotInDirectory;
}

// An account may be named without its domain.
bool isNamed(const json& object, std::string_view key, std::string_view name) {
    const std::string own = object.value(key, "");
    return equalsIgnoreCase(own, name) ||
           (key == "account" && equalsIgnoreCase(own.substr(own.find('\\') + 1), name));
}

}  // namespace

std::string directoryPath() {
    return machineRoot() + "directory.json";
}

Result<json> readDirectory() {
    const auto text = readFile(directoryPath());
    json directory = text ? parseJson(*text) : json();
    return directory.is_object() ? Result<json>(std::move(directory))
                                 : Failure{Error::DirectoryUnreachable};
}

Result<json> PretendedDomain::find(std::string_view key, std::string_view name, const Wait&) {
    const auto directory = readDirectory();
    if (!directory)
        return Failure{directory.code()};
    for (const json& object : directory->value("objects", json::array()))
        if (!name.empty() && isNamed(object, key, name))
            return object;
    return Failure{Error::NotInDirectory};
}

ErrorCode PretendedDomain::setPassword(const std::string& distinguishedName,
                                       std::u16string_view password, const Wait& wait) {
    const auto hash = passwordHash(password);
    return hash ? store(distinguishedName, "password", *hash, wait) : hash.code();
}

ErrorCode PretendedDomain::unlock(const std::string& distinguishedName, const Wait& wait) {
    return store(distinguishedName, "locked", false, wait);
}

}  // namespace host
