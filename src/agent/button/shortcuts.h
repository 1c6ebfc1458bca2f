#pragma once

#include <string>
#include <vector>

#include "config/config_db.h"
#include "host/shell/shortcuts.h"

namespace harlen {

// How users start the wizard of a callback button. The settings remember where there is a shortcut,
// so that whoever has them can remove it.
struct ButtonShortcuts {
    std::string title;
    std::string icon;  // path
    std::vector<std::string> arguments;
    std::vector<host::ShortcutPlace> places;

    // Goes on when one can't be made. Throws std::runtime_error, and has made none, when the
    // settings can't be written.
    void create(AConfigDB& settings) const;
};

void removeButtonShortcuts(AConfigDB& settings);
// As this version makes them, but none that somebody has deleted.
void renewButtonShortcuts(AConfigDB& settings, const std::string& icon,
                          const std::vector<std::string>& arguments);

}  // namespace harlen
