#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "config/config_db.h"
#include "host/registry.h"
#include "platform/file_perms.h"

// Settings in a key of the registry, whose keys are the sections. The key "@" is the default
// value of a section. References like "%HOME%" in expandable texts are replaced when read, except
// in those of other users: they would learn what this process has in its environment.
//
//     CRegistryConfigDB override(host::Hive::LocalMachine, "Software\\Vendor\\proxy");
//     const std::string host = override.getValue("host");
//
// A key that can't be opened is logged. One that is missing, damaged or not for this user reads as
// empty; of these only a damaged one takes values.
class CRegistryConfigDB : public AConfigDB {
public:
    enum Access {
        ReadOnly,
        Writable,          // makes the key when it is missing, and sections when they get a value
        WritableIfExists,  // throws std::runtime_error for a key that can't be opened
    };

    CRegistryConfigDB(host::Hive hive, std::string_view path, Access access = ReadOnly);

    // Who may use the key and all below it.
    bool setKeyPerms(const FilePerms& perms);

    std::unique_ptr<AConfigDB> openSection(std::string_view name) override;
    void deleteValue(std::string_view key, std::string_view section = {}) override;
    void deleteSection(std::string_view section) override;
    std::vector<std::string> listKeys(std::string_view section = {}) override;
    std::vector<std::string> listSections(std::string_view section = {}) override;
    std::optional<StoredValue> getStored(std::string_view key, std::string_view section) override;
    bool setStored(std::string_view key, std::string_view section,
                   const StoredValue& value) override;

private:
    CRegistryConfigDB(const CRegistryConfigDB& parent, std::string_view section);

    host::Result<host::RegistryKey> open(std::string_view section, host::Open how) const;
    std::optional<host::RegistryKey> openToRead(std::string_view section) const;

    const host::Hive m_hive;
    const std::string m_path;
    const Access m_access;
};
