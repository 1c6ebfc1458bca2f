#include "host/accounts/directory.h"

#include <unistd.h>

#include <algorithm>
#include <array>
#include <memory>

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

// Of a pretended domain.
bool isUser(const Logon& logon) {
    const auto user = PretendedDomain().find("account", toUtf8(logon.user), {});
    return user && isPassword(logon.password, textOf(*user, "password"));
}

constexpr std::array keys = {"distinguishedName", "canonical", "account", "guid",
                             "principal",         "service",   "display", "sid"};

Result<json> findObject(Domain& domain, NameForm form, std::string_view name, const Waiting& wait) {
    if (form != NameForm::Any)
        return domain.find(keys.at(size_t(form)), name, wait.rest());
    for (const char* key : keys) {
        auto object = domain.find(key, name, wait.rest());
        if (object || object.code() != Error::NotInDirectory)
            return object;
    }
    return Failure{Error::NotInDirectory};
}

}  // namespace

Result<DirectoryUser> openLocalUser(std::string_view server, const std::string& name,
                                    const Logon* logon) {
    LocalAccounts accounts(server.empty() ? "." : server);
    const auto found = accounts.account(name);
    if (!found)
        return Failure{found.code()};
    if (logon && !accounts.isAdministrator(toUtf8(logon->user), logon->password))
        return Failure{Error::NotAllowed};
    return DirectoryUser{
        found->flags,
        [name](auto password, auto& wait) { return setAccountPassword(name, password, wait); },
        [name](auto&) { return unlockAccount(name); }};
}

Result<DirectoryUser> openDomainUser(std::string_view server, NameForm form, std::string_view name,
                                     const Logon* logon, const Wait& wait) {
    const Waiting waiting(wait);
    const auto directory = readDirectory();
    if (!directory)
        return Failure{directory.code()};
    if (isDomainName(*directory, server))
        server = {};
    std::shared_ptr<Domain> domain;
    if (isLearned(*directory)) {
        domain = std::make_shared<JoinedDomain>(server, logon ? *logon : Logon());
    } else {
        if (!server.empty() && reachDirectory(server, wait) != Error::None)
            return Failure{Error::DirectoryUnreachable};
        if (logon && !isUser(*logon))
            return Failure{Error::NotAllowed};
        domain = std::make_shared<PretendedDomain>();
    }
    const auto object = findObject(*domain, form, name, waiting);
    if (!object)
        return Failure{object.code()};
    const std::string ownName = textOf(*object, "distinguishedName");
    if (ownName.empty())  // so it is nobody's account
        return Failure{Error::NotInDirectory};
    auto flags = object->value("control", uint32_t(NormalAccount));
    if (object->value("locked", false))
        flags |= LockedOut;
    return DirectoryUser{
        flags,
        [=](auto password, auto& limit) { return domain->setPassword(ownName, password, limit); },
        [=](auto& limit) { return domain->unlock(ownName, limit); }};
}

ErrorCode reachDirectory(std::string_view server, const Wait& wait) {
    const auto directory = readDirectory();
    if (!directory)
        return directory.code();
    if (isDomainName(*directory, server))
        return Error::None;
    if (isLearned(*directory))
        return JoinedDomain(server).facts(wait).code();
    for (const json& each : directory->value("servers", json::array()))
        if (each == server)
            return Error::None;
    return Error::DirectoryUnreachable;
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
    return translated.empty() ? Result<std::string>(Failure{Error::NotInDirectory}) : translated;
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
            return Failure{Error::NotInDirectory};
        texts.push_back(each.is_string() ? each.get<std::string>() : each.dump());
    }
    return texts.empty() ? Result<std::vector<std::string>>(Failure{Error::NotInDirectory}) : texts;
}

Result<std::string> siteOfServer(std::string_view server) {
    const auto directory = readDirectory();
    if (!directory)
        return Failure{directory.code()};
    const std::string site = textOf(directory->value("sites", json::object()), server);
    return site.empty() ? Result<std::string>(Failure{Error::NotInDirectory}) : site;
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
        return replaceFile(directoryPath(), facts.dump(), AccessRule::localUsers());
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
    const ErrorCode reason = facts.code();
    if (!directory)  // the keys may be for others
        return reason == Error::ObjectNotFound ? forget() : reason;
    if (reason != Error::ObjectNotFound && reason != Error::AccountUnknown)
        return reason;

    const int64_t now = std::chrono::duration_cast<std::chrono::seconds>(wallTime()).count();
    const int64_t since = directory->value("unknownSince", now);
    if (now - since >= 24 * 3600)
        return forget();
    (*directory)["unknownSince"] = std::min(since, now);
    return store(*directory);
}

}  // namespace host
