#pragma once

#include <functional>
#include <memory>

#include "config/config_db.h"
#include "config/ini_text.h"

// Settings in memory that two processes hand each other as the text of an INI file. As long as they
// don't both write at a time they need no lock, whose file would stay behind for each text.
class HandedSettings : public AConfigDB {
public:
    using OnChange = std::function<void(const std::string& text)>;

    explicit HandedSettings(std::string text = {}, OnChange onChange = {});

    std::string text() const;

    // Shares the text, and may outlive this one.
    std::unique_ptr<AConfigDB> openSection(std::string_view name);
    void deleteValue(std::string_view key, std::string_view section) override;
    void deleteSection(std::string_view section) override;
    std::vector<std::string> listKeys(std::string_view section) override;
    std::vector<std::string> listSections(std::string_view section) override;
    std::optional<StoredValue> getStored(std::string_view key, std::string_view section) override;
    bool setStored(std::string_view key, std::string_view section,
                   const StoredValue& value) override;

private:
    struct Shared;

    HandedSettings(std::shared_ptr<Shared> shared, std::string section)
        : m_shared(std::move(shared)), m_section(std::move(section)) {}

    std::string in(std::string_view section) const { return joinSections(m_section, section); }
    void change(const std::function<void(IniText&)>& edit);

    const std::shared_ptr<Shared> m_shared;
    const std::string m_section;
};
