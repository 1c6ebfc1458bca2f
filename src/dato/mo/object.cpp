#include "dato/mo/object.h"

#include <stdexcept>

namespace dato::mo {
namespace {

constexpr char endOfLevel = '\t';

void writeLevels(ar::Archiver& out, const Object& object, const MetaClassBase& first,
                 const AttributeSetBase* selection) {
    if (!out.textMode())
        throw std::logic_error("dato::mo -- objects have no binary form");
    for (auto* level = &first; level; level = level->parent()) {
        out << level->name() << level->classId();
        for (auto& member : level->members()) {
            const AttributeBase& attribute = member.of(object);
            if (!attribute.isSet() || (selection && !selection->test(member.meta.ordinal)))
                continue;
            out.writeRaw(member.meta.name);  // an identifier: nothing in it to escape
            out.writeRaw("=");
            attribute.writeTo(out);
        }
        out.writeRaw({&endOfLevel, 1});
    }
}

void readLevel(ar::Unarchiver& in, Object& object, const MetaClassBase& level) {
    const auto members = level.members();
    size_t next = 0;  // archives keep the order of the table, so this mostly is the one named
    std::string name;
    while (!in.rest().starts_with(endOfLevel)) {
        if (!in.readDelimited(name, '='))
            throw ar::UnarchiveError(in, "failed to read attribute name of " + level.name());
        const bool inOrder = next < members.size() && members[next].meta.name == name;
        auto* member = inOrder ? &members[next] : level.findAttributeByName(name);
        if (!member)
            throw ar::UnarchiveError(in, "unknown attribute of " + level.name());
        member->of(object).readFrom(in);
        next = size_t(member - members.data()) + 1;
    }
    in.setPosition(in.position() + 1);
}

}  // namespace

AttributeBase& Object::attribute(unsigned ordinal) {
    return metaClass().findAttribute(ordinal)->of(*this);
}

const AttributeBase& Object::attribute(unsigned ordinal) const {
    return metaClass().findAttribute(ordinal)->of(*this);
}

bool operator==(const Object& a, const Object& b) {
    if (&a.metaClass() != &b.metaClass())
        return false;
    for (unsigned i = 0; i < a.metaClass().attributeCount(); ++i) {
        if (!a.attribute(i).compare(Comparison::Equal, b.attribute(i)))
            return false;
    }
    return true;
}

void markSetAttributes(const Object& object, AttributeSetBase& set) {
    for (unsigned i = 0; i < object.metaClass().attributeCount(); ++i) {
        if (object.attribute(i).isSet())
            set.set(i);
    }
}

void copyAttributes(Object& target, const Object& source, const AttributeSetBase& selection,
                    bool useDefault) {
    for (unsigned i = 0; i < target.metaClass().attributeCount(); ++i) {
        if (selection.test(i))
            target.attribute(i).copyFrom(source.attribute(i), useDefault);
    }
}

std::string validate(const Object& object) {
    std::string faults;
    const auto add = [&](const std::string& fault) {
        if (!fault.empty())
            faults += (faults.empty() ? "" : "\n") + fault;
    };
    for (unsigned i = 0; i < object.metaClass().attributeCount(); ++i)
        add(object.attribute(i).validate());
    add(object.check());
    return faults;
}

std::string describeObject(const Object& object) {
    std::string text;
    ar::Archiver out(text);
    text = object.metaClass().name() + ":";
    for (unsigned i = 0; i < object.metaClass().attributeCount(); ++i) {
        const AttributeBase& attribute = object.attribute(i);
        text += attribute.meta().name;
        text += attribute.isSet() ? "=" : "=^";
        if (attribute.meta().isSecret)
            text += attribute.isSet() ? "****|" : "|";
        else
            attribute.writeTo(out);
    }
    return text;
}

ar::Archiver& operator<<(ar::Archiver& out, const Object& object) {
    writeLevels(out, object, object.metaClass(), nullptr);
    return out;
}

void writeToArchive(ar::Archiver& out, const Object& object, const AttributeSetBase& selection) {
    const MetaClassBase& metaClass = object.metaClass();
    const auto* const selected = selection.metaClass();
    if (!selected || !metaClass.findInChain(selected->classId()))
        throw std::runtime_error(
            "dato::mo::detail::writeToArchive -- could not find MetaClassBase (" +
            (selected ? selected->name() : "<none>") + ") in given MetaClassBase's (" +
            metaClass.name() + ") inheritance chain");
    writeLevels(out, object, *selected, &selection);
}

ar::Unarchiver& operator>>(ar::Unarchiver& in, Object& object) {
    if (!in.textMode())
        throw ar::UnarchiveError(in, "objects have no binary form");
    for (auto* level = &object.metaClass(); level; level = level->parent()) {
        for (auto& member : level->members()) {
            member.of(object).clear();
            if (member.meta.isSecret)
                in.hideInput();
        }
    }

    for (auto* level = &object.metaClass(); level; level = level->parent()) {
        std::string className;
        in >> className;
        level = level->findInChain(in.readNumber<unsigned>());
        if (!level)
            throw ar::UnarchiveError(in, "unexpected class for " + object.metaClass().name());
        readLevel(in, object, *level);
    }
    return in;
}

std::unique_ptr<Object> detail::readFromArchive(ar::Unarchiver& in, unsigned baseClassId) {
    const size_t start = in.position();
    try {
        std::string className;
        in >> className;
        auto* metaClass = MetaClassRegistry::instance().findByClassId(in.readNumber<unsigned>());
        in.setPosition(start);
        if (!metaClass || !metaClass->findInChain(baseClassId))
            return nullptr;

        auto object = metaClass->createObject();
        in >> *object;
        return object;
    } catch (...) {
        in.setPosition(start);
        throw;
    }
}

}  // namespace dato::mo
