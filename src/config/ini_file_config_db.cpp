#include "config/ini_file_config_db.h"

#include "config/name_list.h"
#include "log/log.h"
#include "text/strings.h"

namespace {

constexpr std::string_view root = "General";

}  // namespace

CINIFileConfigDB::CINIFileConfigDB(const CPath& path, std::string_view section,
                                   bool createIfMissing)
    : m_file(path), m_section(section) {
    if (!createIfMissing)
        return;
    if (const host::ErrorCode error = m_file.create())
        LOGF(UTIL, ERROR, "%s -- Failed to touch [%s] [err:%d]",
             "CINIFileConfigDB::CINIFileConfigDB", m_file.path().path().c_str(), int(error));
}

void CINIFileConfigDB::deleteValue(std::string_view key, std::string_view section) {
    change([&](IniText& text) { text.removeValue(nameInFile(section), key); });
}

void CINIFileConfigDB::deleteSection(std::string_view section) {
    change([&](IniText& text) { text.removeSection(joinSections(m_section, section)); });
}

std::vector<std::string> CINIFileConfigDB::listKeys(std::string_view section) {
    return read().keys(nameInFile(section));
}

std::vector<std::string> CINIFileConfigDB::listSections(std::string_view section) {
    const std::string parent = joinSections(m_section, section);
    const size_t prefix = parent.empty() ? 0 : parent.size() + 1;
    NameList names;
    for (const std::string& name : read().sections()) {
        const bool isRoot = parent.empty() && equalsIgnoreCase(name, root);
        if (!isRoot && name.size() > prefix && isSectionWithin(name, parent))
            names.add(name.substr(prefix, name.find('\\', prefix) - prefix));
    }
    return names.take();
}

std::optional<AConfigDB::StoredValue> CINIFileConfigDB::getStored(std::string_view key,
                                                                  std::string_view section) {
    const IniText text = read();
    const auto value = text.value(nameInFile(section), key);
    if (!value)
        return std::nullopt;
    return StoredValue{std::string(*value)};
}

bool CINIFileConfigDB::setStored(std::string_view key, std::string_view section,
                                 const StoredValue& value) {
    const std::string name = nameInFile(section);
    if (!IniText::canBeSection(name) || !IniText::canBeKey(key)) {
        LOG(UTIL, ERROR) << "no name for a setting: [" << name << "] " << key;
        return false;
    }
    return change([&](IniText& text) {
        text.setValue(name, key,
                      IniText::canBeValue(value.text) ? value.text : encoded(value.text));
    });
}

std::string CINIFileConfigDB::nameInFile(std::string_view section) const {
    const std::string name = joinSections(m_section, section);
    return name.empty() ? std::string(root) : name;
}

IniText CINIFileConfigDB::read() const {
    constexpr host::ErrorCode missing = 2;
    auto text = m_file.read();
    if (!text && text.code() != missing)
        LOG(UTIL, ERROR) << "can't read " << m_file.path().path() << " -- "
                         << host::errorText(text.code());
    return IniText(text ? *std::move(text) : std::string());
}

bool CINIFileConfigDB::change(const std::function<void(IniText&)>& edit) {
    const host::ErrorCode error = m_file.change([&](std::string old) {
        IniText text(std::move(old));
        edit(text);
        return text.take();
    });
    if (error)
        LOG(UTIL, ERROR) << "can't change " << m_file.path().path() << " -- "
                         << host::errorText(error);
    return error == 0;
}
