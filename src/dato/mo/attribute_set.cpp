#include "dato/mo/attribute_set.h"

#include <map>
#include <vector>

#include "dato/ar/values.h"
#include "dato/mo/meta_class.h"

namespace dato::mo {
namespace {

constexpr std::string_view magic = "AASB";
constexpr unsigned noClass = unsigned(-1);

// By class the ids of the attributes that it declares itself.
using IdsByClass = std::map<unsigned, std::vector<unsigned>>;

}  // namespace

void AttributeSetBase::setAll() {
    for (unsigned ordinal = 0; m_metaClass && ordinal < m_metaClass->attributeCount(); ++ordinal)
        m_bits.set(ordinal);
}

bool AttributeSetBase::operator<(const AttributeSetBase& other) const {
    for (unsigned ordinal = maxAttributes; ordinal-- > 0;) {
        if (test(ordinal) != other.test(ordinal))
            return other.test(ordinal);
    }
    return false;
}

std::string AttributeSetBase::toString() const {
    if (!m_metaClass)
        return "<none>";
    std::string names;
    for (unsigned ordinal = 0; ordinal < m_metaClass->attributeCount(); ++ordinal) {
        if (!test(ordinal))
            continue;
        if (!names.empty())
            names += ',';
        names += m_metaClass->findAttribute(ordinal)->meta.name;
    }
    return "AttributeSet<" + m_metaClass->name() + "> [" + names + "]";
}

void AttributeSetBase::writeToArchive(ar::Archiver& out) const {
    out.writeRaw(magic);
    if (!m_metaClass) {
        out << noClass;
        return;
    }
    IdsByClass ids;
    for (auto* level = m_metaClass; level; level = level->parent()) {
        for (const auto& member : level->members()) {
            if (test(member.meta.ordinal))
                ids[level->classId()].push_back(member.meta.id);
        }
    }
    out << m_metaClass->classId() << ids;
}

void AttributeSetBase::readFromArchive(ar::Unarchiver& in) {
    const auto fail = [&](const std::string& reason) {
        throw ar::UnarchiveError(in, "dato::mo::AttributeSetBase::readFromArchive -- " + reason);
    };

    const std::string found(in.rest().substr(0, magic.size()));
    if (found.size() < magic.size())
        fail("for AttributeSet failed to read magic chars");
    in.setPosition(in.position() + magic.size());
    if (found != magic)
        fail(std::string("for AttributeSet incorrect magic chars [") + found.c_str() + "]");

    m_bits.reset();
    const auto classId = in.readNumber<unsigned>();
    if (classId == noClass)
        return;
    if (!m_metaClass)
        m_metaClass = MetaClassRegistry::instance().findByClassId(classId);
    if (!m_metaClass)
        fail("for AttributeSet received class id not registered " + std::to_string(classId));

    IdsByClass idsByClass;
    in >> idsByClass;
    bool related = idsByClass.empty();
    for (const auto& [declaringId, ids] : idsByClass) {
        const MetaClassBase* level = m_metaClass->findInChain(declaringId);
        if (!level)
            continue;
        related = true;
        for (unsigned id : ids) {
            if (auto* member = level->findAttributeById(id))
                m_bits.set(member->meta.ordinal);
        }
    }
    if (!related)
        fail("found no relation between serialized AttributeSet data and expected class type " +
             std::to_string(m_metaClass->classId()));
}

}  // namespace dato::mo
