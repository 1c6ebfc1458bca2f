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
        const std::string name = ADSystemInfoHelper().ComputerName();
        return withoutBraces(translated(name, NameForm::DistinguishedName, NameForm::Guid));
    });
}

std::string ComputerDistinguishedName() {
    return logged("ComputerDistinguishedName", []() -> std::string {
        if (getDomainInfo().empty())
            return {};
        return ADSystemInfoHelper().ComputerName();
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
    const std::string root = ADSystemInfoHelper().DomainDNSName() + "/";
    const std::string id = translated(root, NameForm::Canonical, NameForm::Guid);
    return id.empty() ? id : withoutBraces(id);
}

}  // namespace misc::win32::ADInfo
