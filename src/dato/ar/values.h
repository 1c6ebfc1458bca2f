#pragma once

#include <concepts>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "dato/ar/archiver.h"
#include "dato/ar/unarchiver.h"
#include "platform/guid.h"
#include "runtime/distinct_type.h"

// How archives hold lists, maps and other values made of smaller ones.
//
// A type with toString() and a static fromString() needs nothing more: it travels as that text.
namespace dato::ar {

template <class T>
concept HasTextForm = requires(const T& value, const std::string& text) {
    { value.toString() } -> std::convertible_to<std::string>;
    { T::fromString(text) } -> std::convertible_to<T>;
};

template <HasTextForm T>
Archiver& operator<<(Archiver& out, const T& value) {
    return out << value.toString();
}

template <HasTextForm T>
Unarchiver& operator>>(Unarchiver& in, T& value) {
    std::string text;
    in >> text;
    value = T::fromString(text);
    return in;
}

inline Archiver& operator<<(Archiver& out, const CGuid& guid) {
    return out << (guid.isNull() ? std::string() : guid.toString());
}

inline Unarchiver& operator>>(Unarchiver& in, CGuid& guid) {
    std::string text;
    in >> text;
    try {
        guid = text.empty() ? CGuid() : CGuid::fromString(text);
    } catch (const std::runtime_error& error) {
        throw UnarchiveError(in, error.what());
    }
    return in;
}

template <class T, class Tag>
Archiver& operator<<(Archiver& out, const DistinctType<T, Tag>& wrapped) {
    return out << wrapped.value;
}

template <class T, class Tag>
Unarchiver& operator>>(Unarchiver& in, DistinctType<T, Tag>& wrapped) {
    return in >> wrapped.value;
}

// A value that no log line may show, such as a password: Secret<std::string>. It travels like the
// bare value.
struct SecretTag;
template <class T>
using Secret = DistinctType<T, SecretTag>;

// Whether a type can hold secrets. For objects their attributes say so, see mo/record.h.
template <class T>
inline constexpr bool isSecret = false;
template <class T>
inline constexpr bool isSecret<Secret<T>> = true;
template <class T>
inline constexpr bool isSecret<std::optional<T>> = isSecret<T>;
template <class T>
inline constexpr bool isSecret<std::vector<T>> = isSecret<T>;
template <class A, class B>
inline constexpr bool isSecret<std::pair<A, B>> = isSecret<A> || isSecret<B>;
template <class K, class V>
inline constexpr bool isSecret<std::map<K, V>> = isSecret<std::pair<K, V>>;

template <class A, class B>
Archiver& operator<<(Archiver& out, const std::pair<A, B>& pair) {
    out.writePunctuation('(');
    out << pair.first;
    out.writePunctuation(',');
    out << pair.second;
    out.writePunctuation(')');
    return out;
}

template <class A, class B>
Unarchiver& operator>>(Unarchiver& in, std::pair<A, B>& pair) {
    in.skipPunctuation();
    in >> pair.first;
    in.skipPunctuation();
    in >> pair.second;
    in.skipPunctuation();
    return in;
}

template <class T>
Archiver& operator<<(Archiver& out, const std::optional<T>& value) {
    out << value.has_value();
    return value ? out << *value : out;
}

template <class T>
Unarchiver& operator>>(Unarchiver& in, std::optional<T>& value) {
    value.reset();
    return in.readPresence(typeid(T)) ? in >> value.emplace() : in;
}

namespace detail {

template <class Items>
Archiver& writeItems(Archiver& out, const Items& items) {
    out.writePunctuation('[');
    out << uint64_t(items.size());
    for (const auto& item : items)
        out << item;
    out.writePunctuation(']');
    return out;
}

// The count is the sender's word: no memory is set aside for it, each item has to be there.
template <class Item, class Add>
Unarchiver& readItems(Unarchiver& in, Add add) {
    in.skipPunctuation();
    for (uint64_t count = in.readCount(); count > 0; --count) {
        Item item;
        in >> item;
        add(std::move(item));
    }
    in.skipPunctuation();
    return in;
}

}  // namespace detail

template <class T>
Archiver& operator<<(Archiver& out, const std::vector<T>& items) {
    return detail::writeItems(out, items);
}

template <class T>
Unarchiver& operator>>(Unarchiver& in, std::vector<T>& items) {
    items.clear();
    return detail::readItems<T>(in, [&](T&& item) { items.push_back(std::move(item)); });
}

template <class K, class V>
Archiver& operator<<(Archiver& out, const std::map<K, V>& map) {
    return detail::writeItems(out, map);
}

// Of a repeated key the first value counts.
template <class K, class V>
Unarchiver& operator>>(Unarchiver& in, std::map<K, V>& map) {
    map.clear();
    return detail::readItems<std::pair<K, V>>(
        in, [&](std::pair<K, V>&& item) { map.insert(std::move(item)); });
}

}  // namespace dato::ar
