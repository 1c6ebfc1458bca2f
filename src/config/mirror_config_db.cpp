#include "config/mirror_config_db.h"

#include "config/name_list.h"

namespace {

std::vector<std::string> merged(const std::vector<std::string>& first,
                                const std::vector<std::string>& second) {
    NameList names;
    for (const auto* list : {&first, &second}) {
        for (const std::string& name : *list)
            names.add(name);
    }
    return names.take();
}

}  // namespace

CMirrorConfigDB::CMirrorConfigDB(AConfigDB& primary, AConfigDB& secondary, ReadSync readSync,
                                 bool mirrorWrites)
    : m_primary(primary.openSection({})),
      m_secondary(secondary.openSection({})),
      m_readSync(readSync),
      m_mirrorWrites(mirrorWrites) {}

std::unique_ptr<AConfigDB> CMirrorConfigDB::openSection(std::string_view name) {
    return std::make_unique<CMirrorConfigDB>(
        *m_primary->openSection(name), *m_secondary->openSection(name), m_readSync, m_mirrorWrites);
}

std::unique_ptr<AConfigDB> CMirrorConfigDB::snapshot() {
    return std::make_unique<CMirrorConfigDB>(*m_primary->snapshot(), *m_secondary->snapshot());
}

void CMirrorConfigDB::deleteValue(std::string_view key, std::string_view section) {
    m_primary->deleteValue(key, section);
    m_secondary->deleteValue(key, section);
}

void CMirrorConfigDB::deleteSection(std::string_view section) {
    m_primary->deleteSection(section);
    m_secondary->deleteSection(section);
}

std::vector<std::string> CMirrorConfigDB::listKeys(std::string_view section) {
    return merged(m_primary->listKeys(section), m_secondary->listKeys(section));
}

std::vector<std::string> CMirrorConfigDB::listSections(std::string_view section) {
    return merged(m_primary->listSections(section), m_secondary->listSections(section));
}

std::optional<AConfigDB::StoredValue> CMirrorConfigDB::getStored(std::string_view key,
                                                                 std::string_view section) {
    auto value = m_primary->getStored(key, section);
    if (value && !value->text.empty()) {
        if (m_readSync == ReadSync::Both)
            m_secondary->setStored(key, section, *value);
        return value;
    }
    auto other = m_secondary->getStored(key, section);
    if (!other || other->text.empty())
        return value ? value : other;
    if (m_readSync != ReadSync::None)
        m_primary->setStored(key, section, *other);
    return other;
}

bool CMirrorConfigDB::setStored(std::string_view key, std::string_view section,
                                const StoredValue& value) {
    const bool stored = m_primary->setStored(key, section, value);
    return (!m_mirrorWrites || m_secondary->setStored(key, section, value)) && stored;
}
