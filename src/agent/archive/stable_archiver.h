#pragma once

#include <set>
#include <span>
#include <string>
#include <string_view>

#include "agent/archive/stable_text.h"
#include "dato/mo/object.h"

namespace harlen {

// One attribute in stable archives: its key there, and how its value is written.
struct StableAttribute {
    std::string_view key;
    unsigned ordinal;
    std::string (*write)(const dato::mo::AttributeBase& attribute);
    void (*read)(const std::string& text, dato::mo::AttributeBase& attribute);
};

// The row for an attribute, which is named by its type in the record: i_fqdn.
template <class Tag>
constexpr StableAttribute stable(std::string_view key) {
    using Attribute = dato::mo::Attribute<typename Tag::Value>;
    return {
        .key = key,
        .ordinal = Tag::ordinal,
        .write =
            [](const dato::mo::AttributeBase& attribute) {
                return toStableText(*static_cast<const Attribute&>(attribute));
            },
        .read =
            [](const std::string& text, dato::mo::AttributeBase& attribute) {
                fromStableText(text, static_cast<Attribute&>(attribute).value());
            },
    };
}

using StableAttributes = std::span<const StableAttribute>;

namespace detail {
std::string save(StableAttributes attributes, const dato::mo::Object& object,
                 const dato::mo::AttributeSetBase& selection);
void load(StableAttributes attributes, std::string_view text, dato::mo::Object& object);
}  // namespace detail

// Writes and reads the text in which the agent and the appliance exchange attributes of a record:
// "cn=WKS1;ih=0;up=3600". Its keys stay the same whatever becomes of the record's class.
//
// There is one for each record that travels so, made of a table of its keys:
//
//     send(HarlenClientStableArchiver().save(record, changed));
//     const wire::HarlenClientConfig news = HarlenClientConfigStableArchiver().load(text);
template <class T>
class StableArchiver {
public:
    // The selected attributes that are set and have a key.
    std::string save(const T& object, const dato::mo::AttributeSet<T>& selection) const {
        return detail::save(m_attributes, object, selection);
    }
    // Exactly those attributes are set whose keys the text has.
    T load(std::string_view text) const {
        T object;
        detail::load(m_attributes, text, object);
        return object;
    }

    std::set<std::string> keysOf(const dato::mo::AttributeSet<T>& selection) const {
        std::set<std::string> keys;
        for (const StableAttribute& attribute : m_attributes) {
            if (selection.test(attribute.ordinal))
                keys.emplace(attribute.key);
        }
        return keys;
    }
    dato::mo::AttributeSet<T> attributesOf(const std::set<std::string>& keys) const {
        dato::mo::AttributeSet<T> selection;
        for (const StableAttribute& attribute : m_attributes)
            selection.set(attribute.ordinal, keys.contains(std::string(attribute.key)));
        return selection;
    }

protected:
    explicit StableArchiver(StableAttributes attributes) : m_attributes(attributes) {}

private:
    StableAttributes m_attributes;
};

}  // namespace harlen
