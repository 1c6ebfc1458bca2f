#include "config/caching_config_db.h"

#include "runtime/clocks.h"
#include "text/strings.h"

void CachingConfigDB::setLifetimes(std::chrono::milliseconds lifetime) {
    const std::lock_guard lock(m_mutex);
    m_lifetime = lifetime;
    m_values.clear();
}

void CachingConfigDB::deleteValue(std::string_view key, std::string_view section) {
    const std::lock_guard lock(m_mutex);
    m_store.deleteValue(key, section);
    m_values.erase(nameOf(key, section));
}

void CachingConfigDB::deleteSection(std::string_view section) {
    const std::lock_guard lock(m_mutex);
    m_store.deleteSection(section);
    m_values.clear();
}

std::vector<std::string> CachingConfigDB::listKeys(std::string_view section) {
    return m_store.listKeys(section);
}

std::vector<std::string> CachingConfigDB::listSections(std::string_view section) {
    return m_store.listSections(section);
}

std::optional<AConfigDB::StoredValue> CachingConfigDB::getStored(std::string_view key,
                                                                 std::string_view section) {
    const std::lock_guard lock(m_mutex);
    Remembered& remembered = m_values[nameOf(key, section)];
    const int64_t now = clocks::monotonicMilliseconds();
    if (now >= remembered.until)
        remembered = {m_store.getStored(key, section), now + m_lifetime.count()};
    return remembered.value;
}

bool CachingConfigDB::setStored(std::string_view key, std::string_view section,
                                const StoredValue& value) {
    const std::lock_guard lock(m_mutex);
    m_values.erase(nameOf(key, section));
    return m_store.setStored(key, section, value);
}

CachingConfigDB::Name CachingConfigDB::nameOf(std::string_view key, std::string_view section) {
    return {toLower(std::string(section)), toLower(std::string(key))};
}
