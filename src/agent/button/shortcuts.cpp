#include "agent/button/shortcuts.h"

#include <stdexcept>
#include <utility>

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

// Whether it was made.
bool make(const ButtonShortcuts& button, const std::string& location) {
    if (host::createShortcut(button.title, button.icon, button.arguments,
                             shortcutLocationFromText(location)) == host::Error::None)
        return true;
    LOG(HARLEN_CLIENT, ERROR) << "an error occurred while creating a shortcut (" << button.title
                              << ") -- (" << location << ").. continuing";
    return false;
}

}  // namespace

void ButtonShortcuts::create(AConfigDB& settings) const {
    TRACE(HARLEN_CLIENT, DBG1, "dharl::CallbackButtonDeployerDesktop::deploy");
    if (!settings.setValue(titleKey, title))
        throw std::runtime_error("can't remember the shortcuts");
    std::vector<std::string> made;
    for (const host::ShortcutPlace& place : places) {
        if (std::string text = shortcutLocationToText(place); make(*this, text))
            made.push_back(std::move(text));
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
    const ButtonShortcuts button{settings.getValue(titleKey), icon, arguments, {}};
    for (const std::string& text : settings.getArray(placesKey)) {
        if (host::removeShortcut(button.title, shortcutLocationFromText(text)) == host::Error::None)
            make(button, text);
    }
}

}  // namespace harlen
