#include "config/site_settings.h"

#include <mutex>

namespace {

struct Table {
    std::mutex mutex;
    std::map<std::string, std::string, std::less<>> values;
};

Table& table() {
    static Table instance;
    return instance;
}

}  // namespace

std::string getSiteSetting(std::string_view key, std::string_view fallback) {
    const std::lock_guard lock(table().mutex);
    const auto found = table().values.find(key);
    return found == table().values.end() ? std::string(fallback) : found->second;
}

void setSiteSetting(std::string_view key, std::string_view value) {
    const std::lock_guard lock(table().mutex);
    table().values.insert_or_assign(std::string(key), value);
}

void clearSiteSettings() {
    const std::lock_guard lock(table().mutex);
    table().values.clear();
}

signals::signal<std::map<std::string, std::string>>& siteSettingsLoaded() {
    static signals::signal<std::map<std::string, std::string>> signal;
    return signal;
}
