#pragma once

#include "dato/mo/table.h"

// Declaring a class of objects:
//
//     class Printer : public dato::mo::Record<Printer, 2001> {
//     public:
//         //             name      id ordinal type
//         DATO_ATTRIBUTE(queue,    1, 0,      std::string, .required = true, .maxSize = 64);
//         DATO_ATTRIBUTE(copies,   2, 1,      int, .initial = 1, .minimum = 1);
//         DATO_ATTRIBUTE(lastUsed, 5, 2,      clocks::Seconds);
//     };
//
//     class ColourPrinter : public dato::mo::Record<ColourPrinter, 2002, Printer> {
//     public:
//         DATO_ATTRIBUTE(inks, 1, 3, std::vector<std::string>);
//     };
//
// That is all. Each row makes a member, `Attribute<int> copies`, and a type for templates that
// deal with this one attribute, `Printer::i_copies` with `Value`, `ordinal` and `of(printer)`.
// Objects can be copied, compared, validated, described and archived (mo/object.h). What else a row
// may say stands in MetaAttribute.
//
// Class numbers and attribute ids are for ever: other programs know them. Ordinals count on from
// the base class. A gap among them doesn't compile, nor does a repeated ordinal or id.
//
// Before an archive can name the class, the program calls registerClasses<Printer, ...>().
//
// The constructors of a class with many attributes are long, and every file that makes or copies
// an object compiles them anew. Declare them, the assignment and the destructor in the header and
// default them in a .cpp file.
#define DATO_ATTRIBUTE(name_, id_, ordinal_, type_, ...)                  \
    struct i_##name_ {                                                    \
        using Value = type_;                                              \
        static constexpr unsigned ordinal = ordinal_;                     \
        static constexpr dato::mo::MetaAttribute meta = {                 \
            .name = #name_, .id = id_, .ordinal = ordinal_, __VA_ARGS__}; \
        static auto& of(auto& record) {                                   \
            return record.name_;                                          \
        }                                                                 \
    };                                                                    \
    static i_##name_ tagAt(dato::mo::detail::Ordinal<ordinal_>);          \
    dato::mo::Attribute<type_> name_ = dato::mo::Attribute<type_>(i_##name_::meta)

namespace dato::mo {

template <class Self, unsigned ClassId, class Parent = Object>
class Record : public Parent {
public:
    using ParentClass = Parent;
    static constexpr unsigned classId = ClassId;

    const MetaClassBase& metaClass() const override { return MetaClass<Self>::instance(); }
};

template <class... Classes>
void registerClasses() {
    (MetaClass<Classes>::instance(), ...);
}

}  // namespace dato::mo
