#include "host/accounts/directory.h"

#include <unistd.h>

#include <array>
#include <utility>

#include "host/accounts/accounts.h"
#include "host/accounts/domain.h"
#include "host/accounts/password.h"
#include "host/clock.h"
#include "host/files.h"
#include "text/strings.h"
#include "text/utf.h"

namespace host {
namespace {

using nlohmann::json;

constexpr ErrorCode unreachable = asResult(Error::DirectoryUnreachable);
constexpr ErrorCode unknownName = asResult(Error::NotInDirectory);
constexpr std::string_view control = "userAccountControl";

// Whether the domain has told it.
bool isLearned(const json& directory) {
    return directory.value("isLearned", false);
}

std::string textOf(const json& object, std::string_view key) {
    const auto found = object.find(key);
    return found != object.end() && found->is_string() ? found->get<std::string>() : "";
}

bool isDomainName(const json& directory, std::string_view name) {
    return equalsIgnoreCase(name, textOf(directory, "domain")) ||
           equalsIgnoreCase(name, textOf(directory, "dnsName"));
}

// For the accounts of this machine, which have but one name.
class LocalKeeper : public AccountKeeper {
public:
    ErrorCode setPassword(const std::string& name, std::u16string_view password,
                          const Wait& wait) override {
        return result(setAccountPassword(name, password, wait));
    }
    ErrorCode unlock(const std::string& name, const Wait&) override {
        return result(unlockAccount(name));
    }

private:
    static ErrorCode result(ErrorCode code) { return code ? asResult(code) : code; }
};

class KeptUser : public DirectoryUser {
public:
    KeptUser(std::unique_ptr<AccountKeeper> keeper, json object)
        : m_keeper(std::move(keeper)),
          m_object(std::move(object)),
          m_name(textOf(m_object, "distinguishedName")),
          m_flags(m_object.value("control", uint32_t(NormalAccount)) |
                  (m_object.value("locked", false) ? uint32_t(LockedOut) : 0)) {}

    ErrorCode setPassword(std::u16string_view password, const Wait& wait) override {
        return m_keeper->setPassword(m_name, password, wait);
    }
    Result<bool> isLocked() override { return bool(m_flags & LockedOut); }
    Result<std::string> property(std::string_view name) override {
        const std::string value =
            name == control ? std::to_string(m_flags) : textOf(m_object, name);
        return value.empty() ? Result<std::string>(Failure{unknownName}) : value;
    }
    ErrorCode setProperty(std::string_view name, std::string_view value) override {
        if (name != control)
            return unknownName;
        m_flags = stringToNumber<uint32_t>(value);
        return Error::None;
    }
    ErrorCode commit(const Wait& wait) override {
        return m_flags & LockedOut ? ErrorCode(Error::None) : m_keeper->unlock(m_name, wait);
    }

private:
    const std::unique_ptr<AccountKeeper> m_keeper;
    const json m_object;
    const std::string m_name;
    uint32_t m_flags;
};

// Of a pretended domain.
ErrorCode logOn(const Logon& logon) {
    const auto user = PretendedDomain().find("account", toUtf8(logon.user), {});
    return user && isPassword(logon.password, textOf(*user, "password"))
               ? ErrorCode(Error::None)
               : asResult(Error::NotAllowed);
}

constexpr std::array keys = {"distinguishedName", "canonical", "account", "guid",
                             "principal",         "service",   "display", "sid"};

Result<json> findObject(Domain& domain, NameForm form, std::string_view name, const Waiting& wait) {
    if (form != NameForm::Any)
        return domain.find(keys.at(size_t(form)), name, wait.rest());
    for (const char* key : keys) {
        auto object = domain.find(key, name, wait.rest());
        if (object || object.code() != unknownName)
            return object;
    }
    return Failure{unknownName};
}

}  // namespace

Result<std::unique_ptr<DirectoryUser>> openLocalUser(std::string_view server,
                                                     const std::string& name, const Logon* logon) {
    LocalAccounts accounts(server.empty() ? "." : server);
    const auto found = accounts.account(name);
    if (!found)
        return Failure{asResult(found.code())};
    if (logon)
        if (const ErrorCode refusal =
                accounts.checkAdministrator(toUtf8(logon->user), logon->password))
            return Failure{asResult(refusal)};
    return std::unique_ptr<DirectoryUser>(
        std::make_unique<KeptUser>(std::make_unique<LocalKeeper>(),
                                   json{{"distinguishedName", name}, {"control", found->flags}}));
}

Result<std::unique_ptr<DirectoryUser>> openDomainUser(std::string_view server, NameForm form,
                                                      std::string_view name, const Logon* logon,
                                                      const Wait& wait) {
    const Waiting waiting(wait);
    const auto directory = readDirectory();
    if (!directory)
        return Failure{directory.code()};
    if (isDomainName(*directory, server))
        server = {};
    std::unique_ptr<Domain> domain;
    if (isLearned(*directory)) {
        domain = std::make_unique<JoinedDomain>(server, logon);
    } else {
        if (!server.empty() && reachDirectory(server, true, wait) != Error::None)
            return Failure{unreachable};
        if (const ErrorCode refusal = logon ? logOn(*logon) : ErrorCode(Error::None))
            return Failure{refusal};
        domain = std::make_unique<PretendedDomain>();
    }
    auto object = findObject(*domain, form, name, waiting);
    if (!object)
        return Failure{object.code()};
    return std::unique_ptr<DirectoryUser>(
        std::make_unique<KeptUser>(std::move(domain), *std::move(object)));
}

ErrorCode reachDirectory(std::string_view target, bool isServer, const Wait& wait) {
    const auto directory = readDirectory();
    if (!directory)
        return directory.code();
    if (isDomainName(*directory, target))
        return Error::None;
    if (!isServer)
        return unreachable;
    if (isLearned(*directory))
        return JoinedDomain(target).facts(wait).code();
    for (const json& server : directory->value("servers", json::array()))
        if (server == target)
            return Error::None;
    return unreachable;
}

Result<std::string> translateName(std::string_view name, NameForm from, NameForm to,
                                  const Wait& wait) {
    const Waiting waiting(wait);
    PretendedDomain known;
    auto object = findObject(known, from, name, waiting);
    if (!object && wait.limit.count() != 0) {
        const auto directory = readDirectory();
        JoinedDomain domain;
        if (directory && isLearned(*directory))
            object = findObject(domain, from, name, waiting);
    }
    if (!object)
        return Failure{object.code()};
    const std::string translated = textOf(*object, keys.at(size_t(to)));
    return translated.empty() ? Result<std::string>(Failure{unknownName}) : translated;
}

Result<std::vector<std::string>> directoryFact(DirectoryFact fact) {
    constexpr std::array names = {"domain",       "dnsName",  "forest",   "trees",
                                  "servers",      "site",     "isNative", "pdc",
                                  "schemaMaster", "computer", "user"};
    const auto directory = readDirectory();
    if (!directory)
        return Failure{directory.code()};
    const json value = directory->value(names.at(size_t(fact)), json());
    std::vector<std::string> texts;
    for (const json& each : value.is_array() ? value : json::array({value})) {
        if (each.is_null())
            return Failure{unknownName};
        texts.push_back(each.is_string() ? each.get<std::string>() : each.dump());
    }
    return texts.empty() ? Result<std::vector<std::string>>(Failure{unknownName}) : texts;
}

Result<std::string> siteOfServer(std::string_view server) {
    const auto directory = readDirectory();
    if (!directory)
        return Failure{directory.code()};
    const std::string site = textOf(directory->value("sites", json::object()), server);
    return site.empty() ? Result<std::string>(Failure{unknownName}) : site;
}

bool isDirectoryToLearn() {
    const auto directory = readDirectory();
    return directory ? isLearned(*directory) : JoinedDomain::exists();
}

ErrorCode learnDirectory(const Wait& wait) {
    auto directory = readDirectory();
    if (directory && !isLearned(*directory))
        return Error::None;
    const auto store = [](const json& facts) {
        const ErrorCode error =
            replaceFile(directoryPath(), facts.dump(), AccessRule::localUsers());
        return error ? asResult(error) : error;
    };
    const auto forget = [] {
        unlink(directoryPath().c_str());
        return Error::None;
    };
    if (!JoinedDomain::exists())
        return forget();
    auto facts = JoinedDomain().facts(wait);
    if (facts) {
        (*facts)["isLearned"] = true;
        return store(*facts);
    }
    if (facts.code() != asResult(Error::AccountUnknown))
        return facts.code();

    // The keys are for others, or for an account that is gone.
    const int64_t now = std::chrono::duration_cast<std::chrono::seconds>(wallTime()).count();
    const int64_t since = directory ? directory->value("unknownSince", now) : 0;
    if (now - since >= 24 * 3600)
        return forget();
    (*directory)["unknownSince"] = std::min(since, now);
    return store(*directory);
}

}  // namespace host
