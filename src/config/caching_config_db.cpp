#include "config/caching_config_db.h"

#include <map>
#include <mutex>
#include <utility>

#include "runtime/clocks.h"
#include "text/strings.h"

struct CachingConfigDB::Memory {
    struct Value {
        std::optional<StoredValue> stored;
        int64_t until = 0;
    };

    explicit Memory(std::unique_ptr<AConfigDB> other) : store(std::move(other)) {}

    void forget() {
        const std::lock_guard lock(mutex);
        values.clear();
        ++timesForgotten;
    }

    const std::unique_ptr<AConfigDB> store;
    std::mutex mutex;  // never held while the store works, which may have to wait for others
    std::chrono::milliseconds lifetime{0};
    std::map<std::pair<std::string, std::string>, Value> values;  // by section and key
    uint64_t timesForgotten = 0;
};

CachingConfigDB::CachingConfigDB(AConfigDB& store)
    : m_memory(std::make_shared<Memory>(store.openSection({}))) {}

void CachingConfigDB::setLifetimes(std::chrono::milliseconds lifetime) {
    m_memory->forget();
    const std::lock_guard lock(m_memory->mutex);
    m_memory->lifetime = lifetime;
}

std::unique_ptr<AConfigDB> CachingConfigDB::openSection(std::string_view name) {
    return std::unique_ptr<AConfigDB>(new CachingConfigDB(m_memory, joinSections(m_section, name)));
}

void CachingConfigDB::deleteValue(std::string_view key, std::string_view section) {
    m_memory->store->deleteValue(key, joinSections(m_section, section));
    m_memory->forget();
}

void CachingConfigDB::deleteSection(std::string_view section) {
    m_memory->store->deleteSection(joinSections(m_section, section));
    m_memory->forget();
}

std::vector<std::string> CachingConfigDB::listKeys(std::string_view section) {
    return m_memory->store->listKeys(joinSections(m_section, section));
}

std::vector<std::string> CachingConfigDB::listSections(std::string_view section) {
    return m_memory->store->listSections(joinSections(m_section, section));
}

std::optional<AConfigDB::StoredValue> CachingConfigDB::getStored(std::string_view key,
                                                                 std::string_view section) {
    const std::string fullSection = joinSections(m_section, section);
    const std::pair name(toLower(fullSection), toLower(std::string(key)));
    const int64_t now = clocks::monotonicMilliseconds();

    std::unique_lock lock(m_memory->mutex);
    if (const auto known = m_memory->values.find(name);
        known != m_memory->values.end() && now < known->second.until)
        return known->second.stored;
    const uint64_t timesForgotten = m_memory->timesForgotten;
    lock.unlock();

    auto stored = m_memory->store->getStored(key, fullSection);
    lock.lock();
    // Otherwise somebody has changed the store since, and this may be the old value.
    if (timesForgotten == m_memory->timesForgotten)
        m_memory->values[name] = {stored, now + m_memory->lifetime.count()};
    return stored;
}

bool CachingConfigDB::setStored(std::string_view key, std::string_view section,
                                const StoredValue& value) {
    const bool isStored = m_memory->store->setStored(key, joinSections(m_section, section), value);
    m_memory->forget();
    return isStored;
}
