/*
 * Builds the table of a record class at compile time and wraps it in one MetaClass object per
 * class. The ordinals are tried one after the other to find the rows of a class, those behind the
 * count of its base become its members, and the constructor checks ids and ordinals before it
 * registers the object. The same rows also decide whether a type counts as secret for the archive
 * code.
 */
#pragma once

#include <array>
#include <concepts>
#include <memory>
#include <type_traits>
#include <utility>

#include "dato/mo/object.h"

// Makes the meta class out of the rows that mo/record.h puts into a class. Each row declares a
// function tagAt() for its ordinal, so the compiler finds them all by counting.
namespace dato::mo {
namespace detail {

template <unsigned N>
    requires(N < maxAttributes)
using Ordinal = std::integral_constant<unsigned, N>;

template <unsigned Count>
using FirstOrdinals = std::make_integer_sequence<unsigned, Count>;

template <class T, unsigned N>
using TagAt = decltype(T::tagAt(Ordinal<N>()));

// Also true for a row of a base, as long as T has none itself.
template <class T, unsigned N>
concept HasTag = requires { typename TagAt<T, N>; };

// False as well if the parent has no row there, because the substitution then fails.
template <class T, unsigned N>
concept InheritsTag = std::same_as<TagAt<T, N>, TagAt<typename T::ParentClass, N>>;

// Meant for the ordinals that the base uses up. If Printer has 0 to 3 and a derived class declares
// 3 again, its tag differs from the parent's and this is true.
template <class T, unsigned... N>
consteval bool repeatsOrdinals(std::integer_sequence<unsigned, N...>) {
    return ((HasTag<T, N> && !InheritsTag<T, N>) || ...);
}

// Starts from the count of the base: for ColourPrinter 4, then 5 and 6 as its rows 4 and 5 are
// found. A gap doesn't end the count, but membersOf() then fails to compile for want of a tag.
template <class T, unsigned... N>
consteval unsigned behindLastOrdinal(unsigned end, std::integer_sequence<unsigned, N...>) {
    ((end = HasTag<T, N> && N >= end ? N + 1 : end), ...);
    return end;
}

// How many attributes T and its bases have.
template <class T>
inline constexpr unsigned attributeCount =
    behindLastOrdinal<T>(attributeCount<typename T::ParentClass>, FirstOrdinals<maxAttributes>());
// Ends the recursion through the parents.
template <>
inline constexpr unsigned attributeCount<Object> = 0;

// The cast isn't checked, so the object must really be a T or derived from it. Each tag gets its
// own function of one common type, which the table can store.
template <class T, class Tag>
AttributeBase& memberOf(Object& object) {
    return Tag::of(static_cast<T&>(object));
}

// Holds only the rows that T adds; index i belongs to ordinal First + i.
template <class T, unsigned First, unsigned... N>
consteval std::array<MetaClassBase::Member, sizeof...(N)> membersOf(
    std::integer_sequence<unsigned, N...>) {
    return {{{TagAt<T, First + N>::meta, memberOf<T, TagAt<T, First + N>>}...}};
}

template <class T, unsigned First, unsigned... N>
consteval bool addsSecrets(std::integer_sequence<unsigned, N...>) {
    // A row is secret by its own mark or through its type, so a record that contains a record with
    // a secret counts too.
    return (
        (TagAt<T, First + N>::meta.isSecret || ar::isSecret<typename TagAt<T, First + N>::Value>) ||
        ...);
}

template <class T>
consteval bool holdsSecrets() {
    if constexpr (std::same_as<T, Object>) {
        return false;
    } else {
        constexpr unsigned inherited = attributeCount<typename T::ParentClass>;
        return holdsSecrets<typename T::ParentClass>() ||
               addsSecrets<T, inherited>(FirstOrdinals<attributeCount<T> - inherited>());
    }
}

// Looks at one class only, which lets a derived class use an id of its base again.
consteval bool idsDiffer(std::span<const MetaClassBase::Member> members) {
    for (size_t i = 0; i < members.size(); ++i) {
        for (size_t j = 0; j < i; ++j) {
            if (members[i].meta.id == members[j].meta.id)
                return false;
        }
    }
    return true;
}

}  // namespace detail

template <class T>
class MetaClass final : public MetaClassBase {
public:
    // The first call makes the object and thereby registers the class.
    static const MetaClassBase& instance() {
        static const auto& metaClass = *new MetaClass;  // threads may outlive static objects
        return metaClass;
    }

    std::unique_ptr<Object> createObject() const override { return std::make_unique<T>(); }

private:
    using Parent = typename T::ParentClass;

    // parentOf() runs first, so the bases are registered before the class itself.
    MetaClass() : MetaClassBase(typeid(T), T::classId, parentOf(), members) {
        static_assert(detail::idsDiffer(members), "two attributes have the same id");
        static_assert(!detail::repeatsOrdinals<T>(detail::FirstOrdinals<inherited>()),
                      "ordinals count on from the base class");
        MetaClassRegistry::instance().add(*this);
    }

    static const MetaClassBase* parentOf() {
        if constexpr (std::same_as<Parent, Object>)
            return nullptr;
        else
            return &MetaClass<Parent>::instance();
    }

    static constexpr unsigned inherited = detail::attributeCount<Parent>;
    static constexpr auto members = detail::membersOf<T, inherited>(
        detail::FirstOrdinals<detail::attributeCount<T> - inherited>());
};

}  // namespace dato::mo

// Lets code that only knows ar::isSecret, such as that of remote calls, treat records like other
// secret types.
template <std::derived_from<dato::mo::Object> T>
inline constexpr bool dato::ar::isSecret<T> = dato::mo::detail::holdsSecrets<T>();
