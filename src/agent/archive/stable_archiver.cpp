#include "agent/archive/stable_archiver.h"

namespace harlen::detail {

std::string save(StableAttributes attributes, const dato::mo::Object& object,
                 const dato::mo::AttributeSetBase& selection) {
    std::map<std::string, std::string> values;
    for (const StableAttribute& row : attributes) {
        const dato::mo::AttributeBase& attribute = object.attribute(row.ordinal);
        if (selection.test(row.ordinal) && attribute.isSet())
            values.emplace(row.key, row.write(attribute));
    }
    return mapToEscapedText(values);
}

void load(StableAttributes attributes, std::string_view text, dato::mo::Object& object) {
    const auto values = escapedTextToMap(text);
    for (const StableAttribute& row : attributes) {
        const auto value = values.find(std::string(row.key));
        if (value != values.end())
            row.read(value->second, object.attribute(row.ordinal));
    }
}

}  // namespace harlen::detail
