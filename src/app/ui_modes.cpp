#include <dlfcn.h>

#include <stdexcept>
#include <string>

#include "app/launch.h"
#include "app/log_set_up.h"
#include "app/modes.h"
#include "app/user_interface.h"
#include "log/log.h"
#include "platform/folders.h"

namespace dharl {

namespace {

const UserInterface& userInterface() {
    const std::string path = (CEnvironment::GetExeDir() / "harlen-ui.so").path();
    void* const library = dlopen(path.c_str(), RTLD_NOW);
    const void* const found = library ? dlsym(library, userInterfaceSymbol) : nullptr;
    if (!found)
        throw std::runtime_error(std::string("no user interface -- ") + dlerror());
    return *static_cast<const UserInterface*>(found);
}

}  // namespace

int runUI(const std::string& endpoint, bool isAlone) {
    TRACE(HARLEN_CLIENT, DBG1, "dharl::Instance::runUI");
    if (isAlone)
        tagProcess("HUI");
    return userInterface().runTray(endpoint, isAlone);
}

int runCallbackButton(const std::string& endpoint, const std::string& id) {
    return userInterface().runCallbackButton(endpoint, id, [](auto& program, auto& startInfo) {
        return launchSupportSession(program, startInfo);
    });
}

ProxyGUI& proxyPrompt() {
    class Prompt : public ProxyGUI {
        std::shared_ptr<ICredential> getCredentials(const std::string& proxy,
                                                    const host::Wait& wait) override {
            return userInterface().askForProxyCredentials(proxy, wait);
        }
    };
    static auto& prompt = *new Prompt;
    return prompt;
}

}  // namespace dharl
