#include "platform/file_perms.h"

#include <stdexcept>

#include "host/user.h"

FilePerms FilePerms::ownerOnly() {
    return FilePerms("D:P(A;OICI;FA;;;SY)(A;OICI;FA;;;BA)(A;OICI;FA;;;%SID%)");
}

std::string FilePerms::expandSid(bool forUser) const {
    std::string text = m_sddl;
    if (!forUser)
        return text;
    static constexpr std::string_view placeholder = "%SID%";
    const std::string id = host::userId(host::currentUid());
    for (size_t at = 0; (at = text.find(placeholder, at)) != text.npos; at += id.size())
        text.replace(at, placeholder.size(), id);
    return text;
}

host::AccessRule FilePerms::rule() const {
    if (m_sddl.empty())
        return {};

    const std::string text = expandSid(true);
    const auto rule = host::AccessRule::parse(text);
    if (!rule)
        throw std::runtime_error("bad access rule " + text + " -- " + host::errorText(rule.code()));
    return *rule;
}
