#include "capture/options.h"

#include <algorithm>
#include <type_traits>

#include "capture/desktop.h"
#include "text/escaped_text.h"

namespace nspw {

std::string Options::getString(const std::string& key) const {
    const std::shared_lock lock(m_mutex);
    const auto found = m_values.find(key);
    return found == m_values.end() ? "" : found->second;
}

bool Options::getBool(const std::string& key) const {
    return getString(key) == "1";
}

void Options::setString(const std::string& key, const std::string& value, bool notify) {
    {
        const std::unique_lock lock(m_mutex);
        std::string& stored = m_values[key];
        if (stored == value)
            return;
        stored = value;
    }
    if (notify)
        eventChanged.emit({key});
}

void Options::setBool(const std::string& key, bool value, bool notify) {
    setString(key, value ? "1" : "0", notify);
}

template <class T>
Option<T>::Option(Options& store, std::string key) : m_store(store), m_key(std::move(key)) {
    store.eventChanged.connect(&m_slots, [this](const auto& changed) { onChanged(changed); });
    const std::lock_guard lock(m_mutex);
    m_value = stored();
}

template <class T>
T Option<T>::stored() const {
    if constexpr (std::is_same_v<T, bool>)
        return m_store.getBool(m_key);
    else
        return m_store.getString(m_key);
}

template <class T>
T Option<T>::value() const {
    const std::lock_guard lock(m_mutex);
    return m_value;
}

template <class T>
void Option<T>::set(const T& value) {
    if (value == this->value())
        return;
    if constexpr (std::is_same_v<T, bool>)
        m_store.setBool(m_key, value);
    else
        m_store.setString(m_key, value);
}

template <class T>
void Option<T>::onChanged(const std::vector<std::string>& changed) {
    if (std::ranges::find(changed, m_key) == changed.end())
        return;
    {
        // Read under the lock: of two changes at once the later one stays.
        const std::lock_guard lock(m_mutex);
        m_value = stored();
    }
    eventChanged.emit();
}

template class Option<bool>;
template class Option<std::string>;

OptionsDisplayReflector::OptionsDisplayReflector(const Desktop& desktop, Options& store)
    : m_desktop(desktop), m_store(store), m_current(store, keys::displayCurrent) {
    const std::string primary = desktop.primaryDisplayName();
    store.setString(keys::displayPrimary, primary);
    store.setString(keys::displayAvailable, desktop.displayListText());
    if (m_current.value().empty())
        m_current.set(primary);
    m_current.eventChanged.connect(&m_slots, [this] { updateOffset(); });
    updateOffset();
}

void OptionsDisplayReflector::updateOffset() {
    const Rectangle display = m_desktop.displayRect(m_current.value());
    m_store.setString(keys::displayOffset,
                      escapedVectorToText({std::to_string(display.x), std::to_string(display.y)}));
}

}  // namespace nspw
