#pragma once

#include <memory>

#include "dato/ar/values.h"
#include "security/credential.h"

// A credential travels in its binary form, none as an empty text. What can't be read is none.
dato::ar::Archiver& operator<<(dato::ar::Archiver& out,
                               const std::shared_ptr<ICredential>& credential);
dato::ar::Unarchiver& operator>>(dato::ar::Unarchiver& in,
                                 std::shared_ptr<ICredential>& credential);

template <>
inline constexpr bool dato::ar::isSecret<std::shared_ptr<ICredential>> = true;
