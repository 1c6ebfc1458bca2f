#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <utility>

#include "config/ini_config_db.h"

// Settings in memory that two processes hand each other as the text of an INI file. As long as they
// don't both write at a time they need no lock, whose file would stay behind for each text.
class HandedSettings : public AIniConfigDB {
public:
    // Gets the new text. It mustn't use the settings, which wait for it.
    using OnChange = std::function<void(const std::string& text)>;

    explicit HandedSettings(std::string text = {}, OnChange onChange = {});

    std::string text() const;

    std::unique_ptr<AConfigDB> openSection(std::string_view name) override;

private:
    struct Shared;

    HandedSettings(std::shared_ptr<Shared> shared, std::string section)
        : AIniConfigDB(std::move(section)), m_shared(std::move(shared)) {}

    IniText read() const override { return IniText(text()); }
    bool change(const IniEdit& edit) override;

    const std::shared_ptr<Shared> m_shared;
};
