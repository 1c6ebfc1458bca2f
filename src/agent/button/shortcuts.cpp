#include "agent/button/shortcuts.h"

#include <stdexcept>

#include "log/log.h"
#include "text/escaped_text.h"

namespace harlen {
namespace {

constexpr auto titleKey = "title";
constexpr auto placesKey = "shortcutLocations";

std::string shortcutLocationToText(const host::ShortcutPlace& place) {
    return mapToEscapedText({{"kind", place.isDesktop ? "desktop" : "menu"},
                             {"all", place.isForAllUsers ? "1" : "0"},
                             {"folder", place.folder}});
}

host::ShortcutPlace shortcutLocationFromText(const std::string& text) {
    auto place = escapedTextToMap(text);
    return {place["kind"] == "desktop", place["all"] == "1", place["folder"]};
}

}  // namespace

void ButtonShortcuts::create(AConfigDB& settings) const {
    TRACE(HARLEN_CLIENT, DBG1, "dharl::CallbackButtonDeployerDesktop::deploy");
    if (!settings.setValue(titleKey, title))
        throw std::runtime_error("can't remember the shortcuts");
    std::vector<std::string> made;
    for (const host::ShortcutPlace& place : places) {
        const std::string text = shortcutLocationToText(place);
        if (host::createShortcut(title, icon, arguments, place) == host::Error::None)
            made.push_back(text);
        else
            LOG(HARLEN_CLIENT, ERROR) << "an error occurred while creating a shortcut (" << title
                                      << ") -- (" << text << ").. continuing";
    }
    settings.setArray(placesKey, made);
}

void removeButtonShortcuts(AConfigDB& settings) {
    TRACE(HARLEN_CLIENT, DBG1, "dharl::CallbackButtonDeployerDesktop::undeployRaw");
    const std::string title = settings.getValue(titleKey);
    for (const std::string& text : settings.getArray(placesKey)) {
        const host::ErrorCode error = host::removeShortcut(title, shortcutLocationFromText(text));
        if (!error)
            continue;
        LOGF(HARLEN_CLIENT, ERROR, "Error removing shortcut file [%s] - [%d]", title.c_str(),
             int(error));
        LOG(HARLEN_CLIENT, ERROR) << "error removing shortcut (" << title << " -- " << text
                                  << ").. continuing";
    }
}

void renewButtonShortcuts(AConfigDB& settings, const std::string& icon,
                          const std::vector<std::string>& arguments) {
    const std::string title = settings.getValue(titleKey);
    for (const std::string& text : settings.getArray(placesKey)) {
        const host::ShortcutPlace place = shortcutLocationFromText(text);
        if (host::removeShortcut(title, place) == host::Error::None)
            host::createShortcut(title, icon, arguments, place);
    }
}

}  // namespace harlen
