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
class CINIFileConfigDB : public AIniConfigDB {
public:
    explicit CINIFileConfigDB(const CPath& path, std::string_view section = {},
                              bool createIfMissing = true);

    std::unique_ptr<AConfigDB> openSection(std::string_view name) override;
    std::unique_ptr<AConfigDB> snapshot() override;

private:
    CINIFileConfigDB(const SettingsFile& file, std::string section)
        : AIniConfigDB(std::move(section)), m_file(file) {}

    IniText read() const override;
    bool change(const Edit& edit) override;

    SettingsFile m_file;
};
