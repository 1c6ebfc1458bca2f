#pragma once

#include <map>
#include <mutex>
#include <shared_mutex>
#include <string>
#include <vector>

#include "runtime/signals.h"

namespace nspw {

class Desktop;

// What the parts of the capture library tell each other: settings of whoever captures, and the
// state of the screen for him. A key that nobody has set reads as empty and as false.
class Options {
public:
    std::string getString(const std::string& key) const;
    bool getBool(const std::string& key) const;  // true is "1" and nothing else

    // Without `notify` nobody hears of the change, bound options included.
    void setString(const std::string& key, const std::string& value, bool notify = true);
    void setBool(const std::string& key, bool value, bool notify = true);

    // The keys that have changed. On the thread that changed them, with no lock held.
    signals::signal<std::vector<std::string>> eventChanged;

private:
    mutable std::shared_mutex m_mutex;
    std::map<std::string, std::string> m_values;
};

namespace keys {
inline constexpr auto displayCurrent = "Server.Display.Current";
inline constexpr auto displayPrimary = "Server.Display.Primary";
inline constexpr auto displayAvailable = "Server.Display.Available";
inline constexpr auto displayOffset = "Server.Display.Offset";  // "x;y;" of the current one
inline constexpr auto displayPrivacy = "Server.Privacy.Display";
inline constexpr auto annotationsRestricted = "Server.Annotations.Restricted";
inline constexpr auto desktopSecure = "Server.Desktop.Secure";             // it can't be captured
inline constexpr auto desktopSecureTitle = "Server.Desktop.Secure.Title";  // packed texts
inline constexpr auto desktopSecureText = "Server.Desktop.Secure.Text";
inline constexpr auto gpuEnabled = "Private.Server.GPU.Enabled";
}  // namespace keys

// One key, a bool or a text, with its value at hand and a signal of its own.
template <class T>
class Option {
public:
    Option(Options& store, std::string key);

    T value() const;
    void set(const T& value);

    signals::signal<> eventChanged;

private:
    T stored() const;
    void onChanged(const std::vector<std::string>& changed);

    Options& m_store;
    const std::string m_key;
    mutable std::mutex m_mutex;
    T m_value;
    signals::has_slots m_slots;
};

extern template class Option<bool>;
extern template class Option<std::string>;

// Keeps the options that tell about displays, while it lives. The primary one becomes current when
// none is.
class OptionsDisplayReflector {
public:
    OptionsDisplayReflector(const Desktop& desktop, Options& store);

private:
    void updateOffset();

    const Desktop& m_desktop;
    Options& m_store;
    Option<std::string> m_current;
    signals::has_slots m_slots;
};

}  // namespace nspw
