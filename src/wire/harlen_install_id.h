#pragma once

#include <compare>
#include <optional>

#include "dato/ar/archiver.h"
#include "dato/ar/unarchiver.h"

// A number that may be missing, with a type of its own. In an archive a missing one is 0.
template <class T, class Tag>
struct OpaqueType {
    std::optional<T> value;

    auto operator<=>(const OpaqueType&) const = default;
};

template <class T, class Tag>
dato::ar::Archiver& operator<<(dato::ar::Archiver& out, const OpaqueType<T, Tag>& wrapped) {
    return out << wrapped.value.value_or(T());
}

template <class T, class Tag>
dato::ar::Unarchiver& operator>>(dato::ar::Unarchiver& in, OpaqueType<T, Tag>& wrapped) {
    return in >> wrapped.value.emplace();
}

using HarlenInstallId = OpaqueType<int, struct HarlenInstallIdTag>;
