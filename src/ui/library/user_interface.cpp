#include "app/user_interface.h"

#include "ui/callback/callback_button_ui.h"
#include "ui/proxy_gui_qt.h"
#include "ui/tray/runner.h"

extern "C" const UserInterface harlenUserInterface = {
    [](const std::string& endpoint) { return UIRunner(endpoint).run(); },
    runCallbackButtonUI,
    [](const host::Wait& wait) { return ProxyGUIQT().getCredentials(wait); },
};
