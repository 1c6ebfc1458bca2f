#include "accounts/ad_info.h"

#include <cstdio>
#include <stdexcept>

#include "host/accounts/directory.h"
#include "log/log.h"
#include "platform/environment.h"

namespace misc::win32::ADInfo {
namespace {

using host::NameForm;

std::string valueOf(const host::Result<std::string>& result, const std::string& function) {
    if (result)
        return *result;
    char code[16];
    std::snprintf(code, sizeof code, "0x%x", result.code());
    throw std::runtime_error("IADsADSystemInfo::" + function + "() failed:" + code);
}

// Empty when the directory has no such name.
std::string translated(const std::string& name, NameForm from, NameForm to) {
    const auto result = host::translateName(name, from, to);
    return result ? *result : "";
}

// Unique ids come in braces. Throws std::out_of_range for an empty text.
std::string withoutBraces(const std::string& id) {
    constexpr size_t digitsAndDashes = 36;
    return id.substr(1, digitsAndDashes);
}

template <class Read>
std::string logged(const char* function, Read read) {
    try {
        return read();
    } catch (const std::exception& error) {
        LOG(NONE, WARNING) << "misc::win32::ADInfo::" << function
                           << " exception caught: " << error.what();
        return {};
    }
}

}  // namespace

std::string ComputerADUniqueId() {
    return logged("ComputerADUniqueId", []() -> std::string {
        if (getDomainInfo().empty())
            return {};
        const std::string name = valueOf(host::computerDistinguishedName(), "get_ComputerName");
        return withoutBraces(translated(name, NameForm::DistinguishedName, NameForm::Guid));
    });
}

std::string ComputerDistinguishedName() {
    return logged("ComputerDistinguishedName", []() -> std::string {
        if (getDomainInfo().empty())
            return {};
        return valueOf(host::computerDistinguishedName(), "get_ComputerName");
    });
}

std::string DomainDistinguishedName() {
    return logged("DomainDistinguishedName", []() -> std::string {
        const std::string domain = getDomainInfo();
        if (domain.empty())
            return {};
        return translated(domain, NameForm::Account, NameForm::DistinguishedName);
    });
}

std::string DomainUniqueId() {
    if (getDomainInfo().empty())
        return {};
    const std::string root = valueOf(host::domainDnsName(), "get_DomainDNSName") + "/";
    const std::string id = translated(root, NameForm::Canonical, NameForm::Guid);
    return id.empty() ? id : withoutBraces(id);
}

}  // namespace misc::win32::ADInfo
