#pragma once

#include <string>
#include <string_view>

#include "host/access.h"

// Who may use a new file, folder or pipe, written as a security descriptor in text form.
// "%SID%" in it stands for the user that the thread acts for when the rule is applied. The
// default is no rule: the umask decides.
class FilePerms {
public:
    FilePerms() = default;
    explicit FilePerms(std::string_view sddl) : m_sddl(sddl) {}

    // For the system, the administrators and the present user.
    static FilePerms ownerOnly();

    // The text, empty without a rule. With `forUser` it names the user in place of "%SID%".
    std::string expandSid(bool forUser) const;
    // Throws std::runtime_error for a text that isn't understood.
    host::AccessRule rule() const;

private:
    std::string m_sddl;
};
