#include "config/ini_config_db.h"

#include "config/name_list.h"
#include "log/log.h"
#include "text/strings.h"

namespace {

constexpr std::string_view root = "General";

}  // namespace

void AIniConfigDB::deleteValue(std::string_view key, std::string_view section) {
    if (!key.empty())
        change({nameInText(section), std::string(key), std::nullopt});
}

void AIniConfigDB::deleteSection(std::string_view section) {
    change({within(section), {}, std::nullopt});
}

std::vector<std::string> AIniConfigDB::listKeys(std::string_view section) {
    return read().keys(nameInText(section));
}

std::vector<std::string> AIniConfigDB::listSections(std::string_view section) {
    const std::string parent = within(section);
    const size_t prefix = parent.empty() ? 0 : parent.size() + 1;
    NameList names;
    for (const std::string& name : read().sections()) {
        const bool isRoot = parent.empty() && equalsIgnoreCase(name, root);
        if (!isRoot && name.size() > prefix && isSectionWithin(name, parent))
            names.add(name.substr(prefix, name.find('\\', prefix) - prefix));
    }
    return names.take();
}

std::optional<AConfigDB::StoredValue> AIniConfigDB::getStored(std::string_view key,
                                                              std::string_view section) {
    const IniText text = read();
    const auto value = text.value(nameInText(section), key);
    if (!value)
        return std::nullopt;
    return StoredValue{std::string(*value)};
}

bool AIniConfigDB::setStored(std::string_view key, std::string_view section,
                             const StoredValue& value) {
    const std::string name = nameInText(section);
    if (!IniText::canBeSection(name) || !IniText::canBeKey(key)) {
        LOG(UTIL, ERROR) << "no name for a setting: [" << name << "] " << key;
        return false;
    }
    return change({name, std::string(key),
                   IniText::canBeValue(value.text) ? value.text : encoded(value.text)});
}

std::string AIniConfigDB::nameInText(std::string_view section) const {
    const std::string name = within(section);
    return name.empty() ? std::string(root) : name;
}
