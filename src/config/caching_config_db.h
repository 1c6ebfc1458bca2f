#pragma once

#include <chrono>
#include <map>
#include <mutex>
#include <string>
#include <utility>

#include "config/config_db.h"

// Remembers for a while what it has read from another store. For settings that are asked for very
// often and that nobody else writes: what reaches the other store on another way is only seen
// when the time is over.
class CachingConfigDB : public AConfigDB {
public:
    // The other store must outlive this one. Nothing is remembered before setLifetimes().
    explicit CachingConfigDB(AConfigDB& store) : m_store(store) {}

    // How long each value is good for, counted from when it was read. Forgets all values.
    void setLifetimes(std::chrono::milliseconds lifetime);

    void deleteValue(std::string_view key, std::string_view section = {}) override;
    void deleteSection(std::string_view section) override;
    std::vector<std::string> listKeys(std::string_view section = {}) override;
    std::vector<std::string> listSections(std::string_view section = {}) override;
    std::optional<StoredValue> getStored(std::string_view key, std::string_view section) override;
    bool setStored(std::string_view key, std::string_view section,
                   const StoredValue& value) override;

private:
    struct Remembered {
        std::optional<StoredValue> value;
        int64_t until = 0;
    };
    using Name = std::pair<std::string, std::string>;

    static Name nameOf(std::string_view key, std::string_view section);

    AConfigDB& m_store;
    std::mutex m_mutex;  // also held while the store works, so that no old value comes back
    std::chrono::milliseconds m_lifetime{0};
    std::map<Name, Remembered> m_values;
};
