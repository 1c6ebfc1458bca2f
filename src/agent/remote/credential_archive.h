#pragma once

#include <memory>

#include "dato/ar/values.h"
#include "security/credential.h"

// A credential travels encrypted for this machine, none as an empty text.
dato::ar::Archiver& operator<<(dato::ar::Archiver& out,
                               const std::shared_ptr<ICredential>& credential);
dato::ar::Unarchiver& operator>>(dato::ar::Unarchiver& in,
                                 std::shared_ptr<ICredential>& credential);

template <>
inline constexpr bool dato::ar::isSecret<std::shared_ptr<ICredential>> = true;
