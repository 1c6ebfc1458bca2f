#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <utility>

#include "config/ini_config_db.h"
#include "config/settings_file.h"

// Settings in an INI file that any number of processes read and write at once. Every read takes
// the file as it is now, which costs some microseconds; every write replaces it as a whole and is
// on the disk when the call returns.
//
// When it can't be written, on a full disk for instance, setting a value returns false. This store
// and those opened from it know the change all the same, and store it with the next one that the
// disk takes, unless somebody has stored another value by then.
class CINIFileConfigDB : public AIniConfigDB {
public:
    explicit CINIFileConfigDB(const CPath& path, std::string_view section = {},
                              bool createIfMissing = true);

    std::unique_ptr<AConfigDB> openSection(std::string_view name) override;
    std::unique_ptr<AConfigDB> snapshot() override;

private:
    struct Unstored;

    CINIFileConfigDB(const CINIFileConfigDB& parent, std::string section)
        : AIniConfigDB(std::move(section)), m_file(parent.m_file), m_unstored(parent.m_unstored) {}

    IniText read() const override;
    bool change(const IniEdit& edit) override;

    SettingsFile m_file;
    const std::shared_ptr<Unstored> m_unstored;
};
