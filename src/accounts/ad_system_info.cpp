#include "accounts/ad_system_info.h"

#include <cstdio>
#include <stdexcept>

#include "host/accounts/directory.h"

namespace misc::win32 {
namespace {

using host::DirectoryFact;
using host::NameForm;

template <class T>
T valueOf(host::Result<T> result, const std::string& failure) {
    if (result)
        return *std::move(result);
    char code[16];
    std::snprintf(code, sizeof code, "0x%x", host::asResult(result.code()));
    throw std::runtime_error("IADsADSystemInfo::" + failure + code);
}

std::string property(DirectoryFact fact, const std::string& name) {
    return valueOf(host::directoryFact(fact), "get_" + name + "() failed:").at(0);
}

// "corp.example/Users/alice" is "alice@corp.example". Elsewhere a name tells nothing of the kind.
std::string principalFrom(const std::string& canonical) {
    const size_t root = canonical.find('/');
    const std::string domain = canonical.substr(0, root);
    std::string rest = root == canonical.npos ? "" : canonical.substr(root + 1);
    if (rest.find("Users/") == rest.npos)
        throw std::runtime_error("User not in Users group:" + rest);
    rest.erase(0, rest.find('/') + 1);
    if (rest.find('/') != rest.npos)
        throw std::runtime_error("User in sub group:" + rest);
    return rest + "@" + domain;
}

}  // namespace

std::string ADSystemInfoHelper::AnyDCName() const {
    return valueOf(host::directoryFact(DirectoryFact::Servers), "GetAnyDCName() failed: ").at(0);
}

std::string ADSystemInfoHelper::DCSiteName(const std::string& server) const {
    return valueOf(host::siteOfServer(server), "GetDCSiteName() failed: ");
}

std::vector<std::string> ADSystemInfoHelper::Trees() const {
    return valueOf(host::directoryFact(DirectoryFact::Trees), "GetTrees() failed: ");
}

std::string ADSystemInfoHelper::ComputerName() const {
    return property(DirectoryFact::Computer, "ComputerName");
}

std::string ADSystemInfoHelper::UserName() const {
    return property(DirectoryFact::User, "UserName");
}

std::string ADSystemInfoHelper::PDCRoleOwner() const {
    return property(DirectoryFact::Pdc, "PDCRoleOwner");
}

std::string ADSystemInfoHelper::SchemaRoleOwner() const {
    return property(DirectoryFact::SchemaMaster, "SchemaRoleOwner");
}

std::string ADSystemInfoHelper::DomainDNSName() const {
    return property(DirectoryFact::DnsName, "DomainDNSName");
}

std::string ADSystemInfoHelper::DomainShortName() const {
    return property(DirectoryFact::Domain, "DomainShortName");
}

std::string ADSystemInfoHelper::ForestDNSName() const {
    return property(DirectoryFact::Forest, "ForestDNSName");
}

std::string ADSystemInfoHelper::SiteName() const {
    return property(DirectoryFact::Site, "SiteName");
}

bool ADSystemInfoHelper::IsNativeMode() const {
    return property(DirectoryFact::IsNative, "IsNativeMode") == "true";
}

std::string ADSystemInfoHelper::UserPrincipalName() const {
    const std::string user = UserName();
    const host::Wait wait{std::chrono::seconds(15)};
    const auto as = [&](NameForm form) {
        return host::translateName(user, NameForm::DistinguishedName, form, wait);
    };
    const auto principal = as(NameForm::Principal);
    if (principal)
        return *principal;
    if (principal.code() != host::Error::NotInDirectory)
        throw std::runtime_error("TranslateName faied: " + std::to_string(principal.code()));
    const auto canonical = as(NameForm::Canonical);
    if (!canonical)
        throw std::runtime_error("TranslateName faied(2): " +
                                 std::to_string(host::Error::AccountUnknown));
    return principalFrom(*canonical);
}

}  // namespace misc::win32
