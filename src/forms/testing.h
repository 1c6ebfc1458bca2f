#pragma once

#include <map>
#include <string>
#include <vector>

#include "text/escaped_text.h"

// The description of a form with these fields, each by the keys of its definition. Every field can
// be edited, unless "ie" says otherwise.
inline std::string describeForm(const std::vector<std::map<std::string, std::string>>& fields) {
    std::vector<std::string> items;
    for (auto definition : fields) {
        definition.insert({"ie", "1"});
        std::map<std::string, std::string> item;
        for (const char* key : {"w", "h", "e"}) {
            if (auto node = definition.extract(key))
                item.insert(std::move(node));
        }
        item["d"] = mapToEscapedText(definition);
        items.push_back(mapToEscapedText(item));
    }
    return "FORMDESC:2:test:" + escapedVectorToText(items);
}
