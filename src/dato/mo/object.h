#pragma once

#include <concepts>
#include <memory>
#include <string>

#include "dato/mo/meta_class.h"

// What can be done with an object of any class. To declare a class see mo/record.h.
namespace dato::mo {

class Object {
public:
    virtual ~Object() = default;
    virtual const MetaClassBase& metaClass() const = 0;

    AttributeBase& attribute(unsigned ordinal);
    const AttributeBase& attribute(unsigned ordinal) const;

    // For a class that knows what its attributes can't tell one by one: what is wrong with the
    // object as a whole.
    virtual std::string check() const { return {}; }
};

// Of one class and with equal attributes, those that aren't set taking part with their defaults.
bool operator==(const Object& a, const Object& b);

// Adds the attributes that are set to the set.
void markSetAttributes(const Object& object, AttributeSetBase& set);

// Makes the selected attributes of one object like those of another of its class. Where the source
// has none, `useDefault` sets the default instead of clearing.
void copyAttributes(Object& target, const Object& source, const AttributeSetBase& selection,
                    bool useDefault = false);

// What is wrong with the attributes, see AttributeBase::validate(), and with the object as a whole.
// Empty when nothing is.
std::string validate(const Object& object);

// Every attribute with its value, for the log: "wire::VorlaItem:id=x|type=^0|". One with "^" isn't
// set and shows its default.
std::string describeObject(const Object& object);

// Objects travel in text archives only, with the attributes that are set. Reading into an object
// also takes the archive of one of a base class.
ar::Archiver& operator<<(ar::Archiver& out, const Object& object);
ar::Unarchiver& operator>>(ar::Unarchiver& in, Object& object);

// Only the selected ones of the attributes that are set. Begins with the class of the selection, so
// what a derived class adds is left out; throws std::runtime_error when the object isn't of it.
void writeToArchive(ar::Archiver& out, const Object& object, const AttributeSetBase& selection);

namespace detail {
std::unique_ptr<Object> readFromArchive(ar::Unarchiver& in, unsigned baseClassId);
}

// A new object of the class that the archive names. Null, with nothing read, when that isn't T or
// derived from it, or isn't registered.
template <std::derived_from<Object> T>
std::unique_ptr<T> readFromArchive(ar::Unarchiver& in) {
    return std::unique_ptr<T>(static_cast<T*>(detail::readFromArchive(in, T::classId).release()));
}

}  // namespace dato::mo
