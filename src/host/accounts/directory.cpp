#include "host/accounts/directory.h"

#include <algorithm>
#include <array>
#include <utility>

#include "host/accounts/accounts.h"
#include "host/accounts/password.h"
#include "host/files.h"
#include "host/root.h"
#include "text/json.h"
#include "text/strings.h"
#include "text/utf.h"

namespace host {
namespace {

using nlohmann::json;

constexpr ErrorCode unreachable = asResult(Error::DirectoryUnreachable);
constexpr ErrorCode unknownName = asResult(Error::NotInDirectory);
constexpr std::string_view control = "userAccountControl";

std::string directoryPath() {
    return machineRoot() + "directory.json";
}

Result<json> readDirectory() {
    const auto text = readFile(directoryPath());
    if (!text)
        return Failure{unreachable};  // not in a domain
    auto directory = parseJson(*text);
    if (!directory.is_object())
        throwDamaged(directoryPath(), "not a JSON object");
    return directory;
}

std::string textOf(const json& object, std::string_view key) {
    const auto found = object.find(key);
    return found != object.end() && found->is_string() ? found->get<std::string>() : "";
}

// The object that one of its names stands for.
json* findObject(json& directory, std::string_view key, std::string_view name) {
    const auto objects = directory.find("objects");
    if (objects == directory.end())
        return nullptr;
    for (json& object : *objects)
        if (!name.empty() && equalsIgnoreCase(textOf(object, key), name))
            return &object;
    return nullptr;
}

class LocalUser : public DirectoryUser {
public:
    LocalUser(std::string name, uint32_t flags) : m_name(std::move(name)), m_flags(flags) {}

    ErrorCode setPassword(std::u16string_view password, const Wait& wait) override {
        return result(setAccountPassword(m_name, password, wait));
    }
    Result<bool> isLocked() override { return bool(m_flags & LockedOut); }
    Result<std::string> property(std::string_view name) override {
        if (name == control)
            return std::to_string(m_flags);
        if (name == "distinguishedName")
            return m_name;
        return Failure{unknownName};
    }
    ErrorCode setProperty(std::string_view name, std::string_view value) override {
        if (name != control)
            return unknownName;
        m_flags = stringToNumber<uint32_t>(value);
        return Error::None;
    }
    ErrorCode commit(const Wait& wait) override {
        return result(setAccountLocked(m_name, m_flags & LockedOut, wait));
    }

private:
    static ErrorCode result(ErrorCode code) { return code ? asResult(code) : code; }

    const std::string m_name;
    uint32_t m_flags;
};

class DomainUser : public DirectoryUser {
public:
    explicit DomainUser(json object) : m_object(std::move(object)) {}

    ErrorCode setPassword(std::u16string_view password, const Wait& wait) override {
        const auto hash = passwordHash(password);
        return hash ? store("password", *hash, wait) : asResult(hash.code());
    }
    Result<bool> isLocked() override { return m_object.value("locked", false); }
    Result<std::string> property(std::string_view name) override {
        if (name == control)
            return std::to_string(NormalAccount |
                                  (m_object.value("locked", false) ? uint32_t(LockedOut) : 0));
        const std::string value = textOf(m_object, name);
        return value.empty() ? Result<std::string>(Failure{unknownName}) : value;
    }
    ErrorCode setProperty(std::string_view name, std::string_view value) override {
        if (name != control)
            return unknownName;
        m_object["locked"] = bool(stringToNumber<uint32_t>(value) & LockedOut);
        return Error::None;
    }
    ErrorCode commit(const Wait& wait) override {
        return store("locked", m_object.value("locked", false), wait);
    }

private:
    ErrorCode store(const char* key, const json& value, const Wait& wait) {
        const auto lock = FileLock::take(directoryPath() + ".lock", wait);
        auto directory = readDirectory();
        if (!lock || !directory)
            return lock ? directory.code() : asResult(lock.code());
        json* const object =
            findObject(*directory, "distinguishedName", textOf(m_object, "distinguishedName"));
        if (!object)
            return unknownName;
        (*object)[key] = value;
        const ErrorCode error = replaceFile(directoryPath(), directory->dump());
        return error ? asResult(error) : error;
    }

    json m_object;
};

bool mayLogOn(json& directory, const Logon& logon) {
    const json* const user = findObject(directory, "account", toUtf8(logon.user));
    return user && isPassword(logon.password, textOf(*user, "password"));
}

// Takes `prefix` off the text, if it begins so.
bool take(std::string_view& text, std::string_view prefix) {
    const bool begins = text.starts_with(prefix);
    text.remove_prefix(begins ? prefix.size() : 0);
    return begins;
}

const char* keyOf(NameForm form) {
    constexpr std::array keys = {"distinguishedName", "canonical", "account", "guid",
                                 "principal",         "service"};
    return keys.at(size_t(form));
}

}  // namespace

Result<std::unique_ptr<DirectoryUser>> openUser(std::string_view path, const Logon* logon) {
    if (const auto forced = forcedFailure("directory.open"))
        return Failure{*forced};

    if (take(path, "WinNT://")) {
        // "server/name,user"; without a server it is this machine.
        path = path.substr(0, path.find(','));
        const size_t slash = path.find('/');
        const std::string_view server = slash == path.npos ? "." : path.substr(0, slash);
        const std::string name(path.substr(slash + 1));
        const auto found = LocalAccounts(server).account(name);
        if (!found)
            return Failure{asResult(found.code())};
        return std::unique_ptr<DirectoryUser>(std::make_unique<LocalUser>(name, found->flags));
    }
    if (!take(path, "LDAP://"))
        return Failure{asResult(Error::BadName)};

    auto directory = readDirectory();
    if (!directory)
        return Failure{directory.code()};
    if (const size_t slash = path.find('/'); slash < path.find('=')) {
        if (reachDirectory(path.substr(0, slash), true) != Error::None)
            return Failure{unreachable};
        path.remove_prefix(slash + 1);
    }
    if (logon && !mayLogOn(*directory, *logon))
        return Failure{asResult(Error::NotAllowed)};

    const char* key = "distinguishedName";
    std::string name(path);
    if (take(path, "<GUID=")) {
        key = "guid";
        name = "{" + std::string(path.substr(0, path.find('>'))) + "}";
    } else if (take(path, "<SID=")) {
        key = "sid";
        name = path.substr(0, path.find('>'));
    }
    const json* const object = findObject(*directory, key, name);
    if (!object)
        return Failure{unknownName};
    return std::unique_ptr<DirectoryUser>(std::make_unique<DomainUser>(*object));
}

ErrorCode reachDirectory(std::string_view target, bool isServer) {
    const auto directory = readDirectory();
    if (!directory)
        return directory.code();
    if (!isServer)
        return equalsIgnoreCase(target, textOf(*directory, "domain")) ||
                       equalsIgnoreCase(target, textOf(*directory, "dnsName"))
                   ? ErrorCode(Error::None)
                   : unreachable;
    const auto servers = directory->find("servers");
    const bool isKnown = servers != directory->end() && std::ranges::count(*servers, target) > 0;
    return isKnown ? ErrorCode(Error::None) : unreachable;
}

Result<std::string> translateName(std::string_view name, NameForm from, NameForm to) {
    auto directory = readDirectory();
    if (!directory)
        return Failure{directory.code()};
    const json* object = nullptr;
    for (int form = 0; form < int(NameForm::Any) && !object; ++form)
        if (from == NameForm::Any || from == NameForm(form))
            object = findObject(*directory, keyOf(NameForm(form)), name);
    const std::string translated = object ? textOf(*object, keyOf(to)) : "";
    return translated.empty() ? Result<std::string>(Failure{unknownName}) : translated;
}

Result<std::string> computerDistinguishedName() {
    const auto directory = readDirectory();
    return directory ? textOf(*directory, "computer")
                     : Result<std::string>(Failure{directory.code()});
}

Result<std::string> domainDnsName() {
    const auto directory = readDirectory();
    return directory ? textOf(*directory, "dnsName")
                     : Result<std::string>(Failure{directory.code()});
}

}  // namespace host
