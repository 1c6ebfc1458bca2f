#pragma once

#include <bitset>
#include <concepts>
#include <string>

#include "dato/ar/archiver.h"
#include "dato/ar/unarchiver.h"

namespace dato::mo {

class MetaClassBase;
template <class T>
class MetaClass;

// More than the largest class has, its bases included.
inline constexpr unsigned maxAttributes = 128;

// Some of the attributes of one class and its bases, each named by its ordinal. What takes two
// sets goes by the ordinals alone; attributes that only the other set's class has don't matter.
class AttributeSetBase {
public:
    // Of no class, until it takes that of an archive.
    AttributeSetBase() = default;

    const MetaClassBase* metaClass() const { return m_metaClass; }  // null: none
    bool test(unsigned ordinal) const { return m_bits.test(ordinal); }
    void set(unsigned ordinal, bool value = true) { m_bits.set(ordinal, value); }
    void setAll();
    bool any() const { return m_bits.any(); }

    void intersect(const AttributeSetBase& other) { m_bits &= other.m_bits; }
    void subtract(const AttributeSetBase& other) { m_bits &= ~other.m_bits; }

    bool operator==(const AttributeSetBase& other) const { return m_bits == other.m_bits; }
    // By the highest ordinal that only one of them has.
    bool operator<(const AttributeSetBase& other) const;

    // "AttributeSet<wire::HarlenClient> [fqdn,domain]"
    std::string toString() const;

    void writeToArchive(ar::Archiver& out) const;
    // Takes sets of the bases too. Attributes that this class doesn't know are left out.
    void readFromArchive(ar::Unarchiver& in);

protected:
    explicit AttributeSetBase(const MetaClassBase& metaClass) : m_metaClass(&metaClass) {}
    AttributeSetBase(const MetaClassBase& metaClass, const AttributeSetBase& other)
        : m_metaClass(&metaClass), m_bits(other.m_bits) {}

private:
    const MetaClassBase* m_metaClass = nullptr;
    std::bitset<maxAttributes> m_bits;
};

template <class T>
class AttributeSet : public AttributeSetBase {
public:
    AttributeSet() : AttributeSetBase(MetaClass<T>::instance()) {}
    // A set of a base class.
    template <class Base>
        requires std::derived_from<T, Base>
    AttributeSet(const AttributeSet<Base>& other)
        : AttributeSetBase(MetaClass<T>::instance(), other) {}
};

inline ar::Archiver& operator<<(ar::Archiver& out, const AttributeSetBase& set) {
    set.writeToArchive(out);
    return out;
}

inline ar::Unarchiver& operator>>(ar::Unarchiver& in, AttributeSetBase& set) {
    set.readFromArchive(in);
    return in;
}

}  // namespace dato::mo
