#include "dato/mo/meta_class.h"

#include <algorithm>

#include "dato/ar/type_name.h"

namespace dato::mo {

MetaClassBase::MetaClassBase(const std::type_info& type, unsigned classId,
                             const MetaClassBase* parent, std::span<const Member> members)
    : m_name(cppTypeName(type)),
      m_classId(classId),
      m_parent(parent),
      m_inherited(parent ? parent->attributeCount() : 0),
      m_members(members) {}

const MetaClassBase::Member* MetaClassBase::findAttributeById(unsigned id) const {
    auto found = std::ranges::find(m_members, id, [](auto& member) { return member.meta.id; });
    return found == m_members.end() ? nullptr : &*found;
}

const MetaClassBase::Member* MetaClassBase::findAttributeByName(std::string_view name) const {
    auto found = std::ranges::find(m_members, name, [](auto& member) { return member.meta.name; });
    return found == m_members.end() ? nullptr : &*found;
}

const MetaClassBase::Member* MetaClassBase::findAttribute(unsigned ordinal) const {
    if (ordinal < m_inherited)
        return m_parent->findAttribute(ordinal);
    return ordinal < attributeCount() ? &m_members[ordinal - m_inherited] : nullptr;
}

const MetaClassBase* MetaClassBase::findInChain(unsigned classId) const {
    const MetaClassBase* level = this;
    while (level && level->m_classId != classId)
        level = level->m_parent;
    return level;
}

MetaClassRegistry& MetaClassRegistry::instance() {
    static auto& registry = *new MetaClassRegistry;  // threads may outlive static objects
    return registry;
}

void MetaClassRegistry::add(const MetaClassBase& metaClass) {
    const std::lock_guard lock(m_mutex);
    m_classes[metaClass.classId()] = &metaClass;
}

void MetaClassRegistry::remove(const MetaClassBase& metaClass) {
    const std::lock_guard lock(m_mutex);
    m_classes.erase(metaClass.classId());
}

const MetaClassBase* MetaClassRegistry::findByClassId(unsigned classId) const {
    const std::lock_guard lock(m_mutex);
    auto found = m_classes.find(classId);
    return found == m_classes.end() ? nullptr : found->second;
}

}  // namespace dato::mo
