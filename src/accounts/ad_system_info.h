#pragma once

#include <string>
#include <vector>

// What the directory says of the machine's domain, as it was last asked for it. Each call throws
// std::runtime_error when the fact can't be had.
namespace misc::win32 {

class ADSystemInfoHelper {
public:
    std::string AnyDCName() const;
    std::string DCSiteName(const std::string& server) const;
    std::vector<std::string> Trees() const;  // their DNS names

    // Distinguished names
    std::string ComputerName() const;
    std::string UserName() const;
    std::string PDCRoleOwner() const;
    std::string SchemaRoleOwner() const;

    std::string DomainDNSName() const;
    std::string DomainShortName() const;
    std::string ForestDNSName() const;
    std::string SiteName() const;
    bool IsNativeMode() const;

    // "alice@corp.example". May ask the domain, for 15 seconds at most.
    std::string UserPrincipalName() const;
};

}  // namespace misc::win32
