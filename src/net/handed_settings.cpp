#include "net/handed_settings.h"

#include <mutex>

#include "config/name_list.h"

struct HandedSettings::Shared {
    std::mutex mutex;
    std::string text;
    const OnChange onChange;
};

HandedSettings::HandedSettings(std::string text, OnChange onChange)
    : m_shared(new Shared{{}, std::move(text), std::move(onChange)}) {}

std::string HandedSettings::text() const {
    const std::lock_guard lock(m_shared->mutex);
    return m_shared->text;
}

std::unique_ptr<AConfigDB> HandedSettings::openSection(std::string_view name) {
    return std::unique_ptr<AConfigDB>(new HandedSettings(m_shared, in(name)));
}

void HandedSettings::deleteValue(std::string_view key, std::string_view section) {
    change([&](IniText& text) { text.removeValue(in(section), key); });
}

void HandedSettings::deleteSection(std::string_view section) {
    change([&](IniText& text) { text.removeSection(in(section)); });
}

std::vector<std::string> HandedSettings::listKeys(std::string_view section) {
    return IniText(text()).keys(in(section));
}

std::vector<std::string> HandedSettings::listSections(std::string_view section) {
    const std::string parent = in(section);
    const size_t prefix = parent.empty() ? 0 : parent.size() + 1;
    NameList names;
    for (const std::string& name : IniText(text()).sections()) {
        if (name.size() > prefix && isSectionWithin(name, parent))
            names.add(name.substr(prefix, name.find('\\', prefix) - prefix));
    }
    return names.take();
}

std::optional<AConfigDB::StoredValue> HandedSettings::getStored(std::string_view key,
                                                                std::string_view section) {
    const IniText present(text());
    const auto value = present.value(in(section), key);
    return value ? std::optional(StoredValue{std::string(*value)}) : std::nullopt;
}

bool HandedSettings::setStored(std::string_view key, std::string_view section,
                               const StoredValue& value) {
    if (!IniText::canBeSection(in(section)) || !IniText::canBeKey(key))
        return false;
    change([&](IniText& text) {
        text.setValue(in(section), key,
                      IniText::canBeValue(value.text) ? value.text : encoded(value.text));
    });
    return true;
}

void HandedSettings::change(const std::function<void(IniText&)>& edit) {
    const std::lock_guard lock(m_shared->mutex);
    IniText text(std::move(m_shared->text));
    edit(text);
    m_shared->text = text.take();
    if (m_shared->onChange)
        m_shared->onChange(m_shared->text);
}
