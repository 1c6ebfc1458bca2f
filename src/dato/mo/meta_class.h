#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <string_view>
#include <typeinfo>

#include "dato/mo/attribute.h"

namespace dato::mo {

class Object;

// Describes one class of objects: its number, its base and its attributes. There is one for each
// class, MetaClass<T>::instance(); it never changes.
class MetaClassBase {
public:
    // An attribute and the way to it in an object of the class.
    struct Member {
        AttributeBase& of(Object& object) const { return reach(object); }
        const AttributeBase& of(const Object& object) const {
            return reach(const_cast<Object&>(object));
        }

        const MetaAttribute& meta;
        AttributeBase& (*reach)(Object&);
    };

    MetaClassBase(const MetaClassBase&) = delete;
    MetaClassBase& operator=(const MetaClassBase&) = delete;
    virtual ~MetaClassBase() = default;

    virtual std::unique_ptr<Object> createObject() const = 0;

    const std::string& name() const { return m_name; }
    unsigned classId() const { return m_classId; }
    const MetaClassBase* parent() const { return m_parent; }

    // This class's own, in the order of their ordinals.
    std::span<const Member> members() const { return m_members; }
    const Member* findAttributeById(unsigned id) const;
    const Member* findAttributeByName(std::string_view name) const;

    // With those of the bases. Their ordinals run from 0 to this.
    unsigned attributeCount() const { return m_inherited + unsigned(m_members.size()); }
    const Member* findAttribute(unsigned ordinal) const;

    // This class or a base of it.
    const MetaClassBase* findInChain(unsigned classId) const;

protected:
    MetaClassBase(const std::type_info& type, unsigned classId, const MetaClassBase* parent,
                  std::span<const Member> members);

private:
    std::string m_name;
    unsigned m_classId;
    const MetaClassBase* m_parent;
    unsigned m_inherited;  // attributes of the bases
    std::span<const Member> m_members;
};

// The meta classes by the numbers that stand for them in archives.
class MetaClassRegistry {
public:
    static MetaClassRegistry& instance();

    void add(const MetaClassBase& metaClass);
    // Archives with objects of this class can't be read any more.
    void remove(const MetaClassBase& metaClass);
    const MetaClassBase* findByClassId(unsigned classId) const;

private:
    mutable std::mutex m_mutex;
    std::map<unsigned, const MetaClassBase*> m_classes;
};

}  // namespace dato::mo
