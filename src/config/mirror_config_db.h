#pragma once

#include "config/config_db.h"

// Two stores seen as one: what the primary doesn't have comes from the secondary. So settings lie
// over defaults that an installer left, or move from an old place to a new one as they are read.
class CMirrorConfigDB : public AConfigDB {
public:
    enum class ReadSync {
        None,
        ToPrimary,  // a value found only in the secondary is copied to the primary
        Both,       // and one of the primary to the secondary
    };

    // Without `mirrorWrites` new values go to the primary only; deleting always concerns both, or
    // the old value would appear again.
    CMirrorConfigDB(AConfigDB& primary, AConfigDB& secondary, ReadSync readSync = ReadSync::None,
                    bool mirrorWrites = false);

    std::unique_ptr<AConfigDB> openSection(std::string_view name) override;
    std::unique_ptr<AConfigDB> snapshot() override;
    void deleteValue(std::string_view key, std::string_view section = {}) override;
    void deleteSection(std::string_view section) override;
    std::vector<std::string> listKeys(std::string_view section = {}) override;
    std::vector<std::string> listSections(std::string_view section = {}) override;
    std::optional<StoredValue> getStored(std::string_view key, std::string_view section) override;
    bool setStored(std::string_view key, std::string_view section,
                   const StoredValue& value) override;

private:
    const std::unique_ptr<AConfigDB> m_primary;
    const std::unique_ptr<AConfigDB> m_secondary;
    const ReadSync m_readSync;
    const bool m_mirrorWrites;
};
