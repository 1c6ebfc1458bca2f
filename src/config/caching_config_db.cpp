#include "config/caching_config_db.h"

#include <map>
#include <mutex>
#include <stdexcept>

#include "config/ini_text.h"
#include "runtime/clocks.h"
#include "text/strings.h"

struct CachingConfigDB::Memory {
    using Name = std::pair<std::string, std::string>;  // section and key, in lower case

    struct Value {
        std::optional<StoredValue> stored;
        int64_t until;  // then the store is asked again; 0: the next time
    };

    explicit Memory(std::unique_ptr<AConfigDB> other) : store(std::move(other)) {}

    void remember(const Name& name, const Value& value) {
        const std::lock_guard lock(mutex);
        ++changes;
        values[name] = value;
    }

    const std::unique_ptr<AConfigDB> store;
    std::mutex mutex;  // never held while the store works, which may have to wait for others
    std::chrono::milliseconds lifetime{0};
    std::map<Name, Value> values;
    uint64_t changes = 0;
};

namespace {

std::pair<std::string, std::string> nameOf(std::string_view section, std::string_view key) {
    return {toLower(std::string(section)), toLower(std::string(key))};
}

}  // namespace

CachingConfigDB::CachingConfigDB(AConfigDB& store, std::chrono::milliseconds lifetime)
    : m_memory(std::make_shared<Memory>(store.openSection({}))) {
    setLifetimes(lifetime);
}

void CachingConfigDB::setLifetimes(std::chrono::milliseconds lifetime) {
    const std::lock_guard lock(m_memory->mutex);
    ++m_memory->changes;
    m_memory->values.clear();
    m_memory->lifetime = lifetime;
}

std::unique_ptr<AConfigDB> CachingConfigDB::openSection(std::string_view name) {
    return std::unique_ptr<AConfigDB>(new CachingConfigDB(m_memory, joinSections(m_section, name)));
}

void CachingConfigDB::deleteValue(std::string_view key, std::string_view section) {
    const std::string fullSection = joinSections(m_section, section);
    m_memory->store->deleteValue(key, fullSection);
    m_memory->remember(nameOf(fullSection, key), {{}, 0});
}

void CachingConfigDB::deleteSection(std::string_view section) {
    const std::string fullSection = joinSections(m_section, section);
    m_memory->store->deleteSection(fullSection);
    const std::lock_guard lock(m_memory->mutex);
    ++m_memory->changes;
    for (auto& [name, value] : m_memory->values)
        if (isSectionWithin(name.first, fullSection))
            value = {{}, 0};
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
    const auto name = nameOf(fullSection, key);
    const int64_t now = clocks::monotonicMilliseconds();

    std::unique_lock lock(m_memory->mutex);
    std::optional<Memory::Value> known;
    if (const auto found = m_memory->values.find(name); found != m_memory->values.end())
        known = found->second;
    const uint64_t changes = m_memory->changes;
    lock.unlock();
    if (known && now < known->until)
        return known->stored;

    std::optional<StoredValue> stored;
    try {
        stored = m_memory->store->getStored(key, fullSection);
    } catch (const std::runtime_error&) {
        if (!known)
            throw;
        return known->stored;
    }
    lock.lock();
    // Otherwise somebody has changed the store since, and this may be the old value.
    if (changes == m_memory->changes)
        m_memory->values[name] = {stored, now + m_memory->lifetime.count()};
    return stored;
}

bool CachingConfigDB::setStored(std::string_view key, std::string_view section,
                                const StoredValue& value) {
    const std::string fullSection = joinSections(m_section, section);
    const bool isStored = m_memory->store->setStored(key, fullSection, value);
    // What the store has taken may read differently there.
    const int64_t until =
        isStored ? 0 : clocks::monotonicMilliseconds() + m_memory->lifetime.count();
    m_memory->remember(nameOf(fullSection, key), {value, until});
    return isStored;
}
