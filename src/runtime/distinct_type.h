#pragma once

// A value with a type of its own: converts to and from T, but a container of any type, an
// overload or a template can tell it from a bare T.
template <class T, class Tag>
struct DistinctType {
    T value{};

    constexpr DistinctType() = default;
    constexpr DistinctType(T initial) : value(initial) {}
    constexpr operator T() const { return value; }
};
