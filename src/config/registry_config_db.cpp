#include "config/registry_config_db.h"

#include <algorithm>
#include <cstdlib>
#include <stdexcept>

#include "log/log.h"
#include "platform/impersonator.h"

using host::Error;
using host::Open;
using host::RegistryKey;

namespace {

// Names that the environment doesn't have stay as they are written.
std::string expandReferences(const std::string& text) {
    std::string expanded;
    size_t at = 0;
    while (true) {
        const size_t start = text.find('%', at);
        const size_t end = start == text.npos ? start : text.find('%', start + 1);
        if (end == text.npos)
            return expanded.append(text, at);
        expanded.append(text, at, start - at);
        const char* value = std::getenv(text.substr(start + 1, end - start - 1).c_str());
        if (value)
            expanded += value;
        else
            expanded.append(text, start, end - start);
        at = value ? end + 1 : end;
    }
}

// Nothing for what will be no different next time.
template <class T>
std::optional<T> found(host::Result<T> result) {
    switch (result.code()) {
        case Error::None:
            return *std::move(result);
        case Error::NotFound:
        case Error::NotAllowed:
        case Error::DamagedStore:
            return std::nullopt;
        default:
            throw std::runtime_error("can't read the registry -- " +
                                     host::errorText(result.code()));
    }
}

std::string valueName(std::string_view key) {
    return key == "@" ? std::string() : std::string(key);
}

}  // namespace

CRegistryConfigDB::CRegistryConfigDB(host::Hive hive, std::string_view path, Access access)
    : m_hive(hive), m_path(path), m_access(access == ReadOnly ? ReadOnly : Writable) {
    constexpr Open ways[] = {Open::Read, Open::Create, Open::Write};
    const auto key = open({}, ways[access]);
    if (key)
        return;
    const std::string failure =
        "can't open registry key " + m_path + " -- " + host::errorText(key.code());
    LOG(UTIL, DBG1) << failure;
    if (access == WritableIfExists)
        throw std::runtime_error(failure);
}

CRegistryConfigDB::CRegistryConfigDB(const CRegistryConfigDB& parent, std::string_view section)
    : m_hive(parent.m_hive),
      m_path(joinSections(parent.m_path, section)),
      m_access(parent.m_access) {}

std::unique_ptr<AConfigDB> CRegistryConfigDB::openSection(std::string_view name) {
    return std::unique_ptr<AConfigDB>(new CRegistryConfigDB(*this, name));
}

bool CRegistryConfigDB::setKeyPerms(const FilePerms& perms) {
    auto key = open({}, Open::Write);
    return m_access == Writable && key && !key->restrict(perms.rule());
}

void CRegistryConfigDB::deleteValue(std::string_view key, std::string_view section) {
    auto opened = open(section, Open::Write);
    if (m_access == Writable && opened)
        opened->removeValue(valueName(key));
}

void CRegistryConfigDB::deleteSection(std::string_view section) {
    auto hive = RegistryKey::open(m_hive, {}, Open::Write);
    if (m_access == Writable && hive)
        hive->removeKey(joinSections(m_path, section));
}

std::vector<std::string> CRegistryConfigDB::listKeys(std::string_view section) {
    const auto key = openToRead(section);
    auto names = key ? key->valueNames() : std::vector<std::string>();
    std::ranges::replace(names, "", "@");
    return names;
}

std::vector<std::string> CRegistryConfigDB::listSections(std::string_view section) {
    const auto key = openToRead(section);
    return key ? key->keyNames() : std::vector<std::string>();
}

std::optional<AConfigDB::StoredValue> CRegistryConfigDB::getStored(std::string_view key,
                                                                   std::string_view section) {
    const auto opened = openToRead(section);
    if (!opened)
        return std::nullopt;
    auto value = found(opened->value(valueName(key)));
    if (!value)
        return std::nullopt;
    const bool isOthers = m_hive == host::Hive::Users ||
                          (m_hive == host::Hive::CurrentUser && Impersonator::current());
    if (!isOthers && value->type == ExpandableText)
        value->text = expandReferences(value->text);
    return StoredValue{value->text, value->type};
}

bool CRegistryConfigDB::setStored(std::string_view key, std::string_view section,
                                  const StoredValue& value) {
    if (m_access != Writable)
        return false;
    auto opened = open(section, Open::Create);
    return opened && !opened->setValue(valueName(key), {value.type, value.text});
}

host::Result<RegistryKey> CRegistryConfigDB::open(std::string_view section, Open how) const {
    return RegistryKey::open(m_hive, joinSections(m_path, section), how);
}

std::optional<RegistryKey> CRegistryConfigDB::openToRead(std::string_view section) const {
    return found(open(section, Open::Read));
}
