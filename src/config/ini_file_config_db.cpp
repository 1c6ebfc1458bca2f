#include "config/ini_file_config_db.h"

#include <stdexcept>

#include "config/name_list.h"
#include "log/log.h"
#include "text/strings.h"

using host::Error;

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

std::unique_ptr<AConfigDB> CINIFileConfigDB::openSection(std::string_view name) {
    return std::unique_ptr<AConfigDB>(new CINIFileConfigDB(m_file, joinSections(m_section, name)));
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
    auto text = m_file.read();
    if (text)
        return IniText(*std::move(text));

    const host::ErrorCode error = text.code();
    const std::string failure =
        "can't read " + m_file.path().path() + " -- " + host::errorText(error);
    if (error == Error::NotAllowed)
        LOG(UTIL, ERROR) << failure;
    else if (error != Error::NotFound && error != Error::PathNotFound)
        throw std::runtime_error(failure);
    return IniText({});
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
    return !error;
}
