#include "app/user_interface.h"

#include "ui/callback/callback_button_ui.h"
#include "ui/proxy_gui_qt.h"
#include "ui/tray/runner.h"

static int runTray(const std::string& endpoint, bool isAlone) {
    UIRunner runner(endpoint);
    runner.useSingleInstanceLock = isAlone;
    return runner.run();
}

static std::shared_ptr<ICredential> askForProxyCredentials(const std::string& proxy,
                                                           const host::Wait& wait) {
    return ProxyGUIQT().getCredentials(proxy, wait);
}

extern "C" const UserInterface harlenUserInterface = {runTray, runCallbackButtonUI,
                                                      askForProxyCredentials};
