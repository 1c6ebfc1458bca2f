#include "accounts/ad_info.h"

#include <stdexcept>

#include "accounts/ad_system_info.h"
#include "host/accounts/directory.h"
#include "log/log.h"
#include "platform/environment.h"

namespace misc::win32::ADInfo {
namespace {

using host::NameForm;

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

// Empty in a workgroup, and when the call throws, which is logged.
template <class Read>
std::string ofDomain(const char* function, Read read) {
    try {
        const std::string domain = getDomainInfo();
        return domain.empty() ? "" : read(domain);
    } catch (const std::exception& error) {
        LOG(NONE, WARNING) << "misc::win32::ADInfo::" << function
                           << " exception caught: " << error.what();
        return {};
    }
}

}  // namespace

std::string ComputerADUniqueId() {
    return ofDomain("ComputerADUniqueId", [](auto&) {
        const std::string name = ADSystemInfoHelper().ComputerName();
        return withoutBraces(translated(name, NameForm::DistinguishedName, NameForm::Guid));
    });
}

std::string ComputerDistinguishedName() {
    return ofDomain("ComputerDistinguishedName",
                    [](auto&) { return ADSystemInfoHelper().ComputerName(); });
}

std::string DomainDistinguishedName() {
    return ofDomain("DomainDistinguishedName", [](auto& domain) {
        return translated(domain, NameForm::Account, NameForm::DistinguishedName);
    });
}

std::string DomainUniqueId() {
    if (getDomainInfo().empty())
        return {};
    const std::string root = ADSystemInfoHelper().DomainDNSName() + "/";
    const std::string id = translated(root, NameForm::Canonical, NameForm::Guid);
    return id.empty() ? id : withoutBraces(id);
}

}  // namespace misc::win32::ADInfo
