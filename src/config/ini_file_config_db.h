#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "config/config_db.h"
#include "config/ini_text.h"
#include "config/settings_file.h"

// Settings in an INI file that any number of processes read and write at once. Every read takes
// the file as it is now, which costs some microseconds; every write replaces it as a whole and is
// on the disk when the call returns. What people and installers have written into the file stays
// as it is, comments included.
//
// The root is the file's section [General]. A value is the plain text behind "=", as installers
// write it; what a line can't carry is stored encoded.
class CINIFileConfigDB : public AConfigDB {
public:
    // With a section this store holds only what lies below it.
    explicit CINIFileConfigDB(const CPath& path, std::string_view section = {},
                              bool createIfMissing = true);

    std::unique_ptr<AConfigDB> openSection(std::string_view name) override;
    void deleteValue(std::string_view key, std::string_view section = {}) override;
    void deleteSection(std::string_view section) override;
    std::vector<std::string> listKeys(std::string_view section = {}) override;
    // In the order of the file.
    std::vector<std::string> listSections(std::string_view section = {}) override;
    std::optional<StoredValue> getStored(std::string_view key, std::string_view section) override;
    bool setStored(std::string_view key, std::string_view section,
                   const StoredValue& value) override;

private:
    CINIFileConfigDB(const SettingsFile& file, std::string section)
        : m_file(file), m_section(std::move(section)) {}

    std::string nameInFile(std::string_view section) const;
    IniText read() const;
    bool change(const std::function<void(IniText&)>& edit);

    SettingsFile m_file;
    const std::string m_section;
};
