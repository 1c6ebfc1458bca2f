#pragma once

#include <string>
#include <string_view>
#include <utility>

#include "config/config_db.h"
#include "config/ini_text.h"

// Settings in the text of an INI file, wherever a derived class keeps that.
//
// The root is the section [General]. A value is the plain text behind "=", as installers write it;
// what a line can't carry is stored encoded. What people and installers have written stays as it
// is, comments included.
class AIniConfigDB : public AConfigDB {
public:
    void deleteValue(std::string_view key, std::string_view section = {}) override;
    void deleteSection(std::string_view section) override;
    std::vector<std::string> listKeys(std::string_view section = {}) override;
    // In the order of the text.
    std::vector<std::string> listSections(std::string_view section = {}) override;
    std::optional<StoredValue> getStored(std::string_view key, std::string_view section) override;
    bool setStored(std::string_view key, std::string_view section,
                   const StoredValue& value) override;

protected:
    // With a section this store holds only what lies below it.
    explicit AIniConfigDB(std::string section) : m_section(std::move(section)) {}

    virtual IniText read() const = 0;
    virtual bool change(const IniEdit& edit) = 0;

    std::string within(std::string_view section) const { return joinSections(m_section, section); }

private:
    std::string nameInText(std::string_view section) const;

    const std::string m_section;
};
