/*
 * Keeps one INI text behind a mutex. Sections opened from a HandedSettings share that text, the
 * mutex and the callback, so a change through one is seen by the others.
 */
#include "net/handed_settings.h"

#include <mutex>

struct HandedSettings::Shared {
    std::mutex mutex;
    std::string text;
    const OnChange onChange;
};

HandedSettings::HandedSettings(std::string text, OnChange onChange)
    : AIniConfigDB({}), m_shared(new Shared{{}, std::move(text), std::move(onChange)}) {}

std::string HandedSettings::text() const {
    const std::lock_guard lock(m_shared->mutex);
    return m_shared->text;
}

std::unique_ptr<AConfigDB> HandedSettings::openSection(std::string_view name) {
    return std::unique_ptr<AConfigDB>(new HandedSettings(m_shared, within(name)));
}

bool HandedSettings::change(const IniEdit& edit) {
    // Held until onChange returns, so that the callbacks get the texts in the order of the
    // changes.
    const std::lock_guard lock(m_shared->mutex);
    IniText text(std::move(m_shared->text));
    edit(text);
    m_shared->text = text.take();
    if (m_shared->onChange)
        m_shared->onChange(m_shared->text);
    return true;
}
