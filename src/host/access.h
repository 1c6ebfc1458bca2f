#pragma once

#include <sys/types.h>

#include <optional>
#include <string_view>

#include "host/error.h"

namespace host {

// Who may use a file, a folder, a registry key or a pipe: its owner alone, or all local users.
//
// The agent's rules are security descriptors in text form ("O:SYG:SYD:P(A;;GA;;;SY)"); of all
// that they can express only this difference and the owner are kept. A default rule leaves
// everything to the umask. Apply a rule before writing content.
class AccessRule {
public:
    static Result<AccessRule> parse(std::string_view sddl);  // BadAccessRule: not understood
    static AccessRule ownerOnly() { return AccessRule(Reach::Owner); }
    static AccessRule localUsers() { return AccessRule(Reach::LocalUsers); }

    AccessRule() = default;

    ErrorCode applyTo(int file) const;  // 0600 or 0644, a folder 0700 or 0755
    mode_t pipeMode() const;            // 0600 or 0666

    bool isDefault() const { return m_reach == Reach::Default; }
    bool isOwnerOnly() const { return m_reach == Reach::Owner; }

private:
    enum class Reach { Default, Owner, LocalUsers };

    explicit AccessRule(Reach reach) : m_reach(reach) {}

    Reach m_reach = Reach::Default;
    std::optional<uid_t> m_owner;
};

}  // namespace host
