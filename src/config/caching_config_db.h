#pragma once

#include <chrono>
#include <memory>
#include <string>
#include <utility>

#include "config/config_db.h"

// Remembers for a while what another store says. For settings that are asked for very often and
// that nobody else writes: what reaches the other store on another way is only seen when the time
// is over.
//
// While the other store can't be read, or can't take a value, what is known here goes on counting.
class CachingConfigDB : public AConfigDB {
public:
    explicit CachingConfigDB(AConfigDB& store, std::chrono::milliseconds lifetime = {});

    // How long each value is good for, counted from when it was read. Forgets all values.
    void setLifetimes(std::chrono::milliseconds lifetime);

    std::unique_ptr<AConfigDB> openSection(std::string_view name) override;
    void deleteValue(std::string_view key, std::string_view section = {}) override;
    void deleteSection(std::string_view section) override;
    std::vector<std::string> listKeys(std::string_view section = {}) override;
    std::vector<std::string> listSections(std::string_view section = {}) override;
    std::optional<StoredValue> getStored(std::string_view key, std::string_view section) override;
    bool setStored(std::string_view key, std::string_view section,
                   const StoredValue& value) override;

private:
    struct Memory;

    CachingConfigDB(std::shared_ptr<Memory> memory, std::string section)
        : m_memory(std::move(memory)), m_section(std::move(section)) {}

    const std::shared_ptr<Memory> m_memory;  // the same for all sections
    const std::string m_section;
};
