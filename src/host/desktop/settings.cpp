#include "host/desktop/settings.h"

#include <algorithm>
#include <thread>

#include "host/desktop/x11.h"

using namespace std::chrono_literals;

namespace host {

bool waitForDesktopSettings(const Wait& wait) {
    x11::Server server;
    bool isThere = false;
    waitUntil(wait, [&](auto slice) {
        if (server.open()) {
            const auto teller = server.reply<xcb_get_selection_owner_reply_t>(
                xcb_get_selection_owner(server.connection(), server.atom("_XSETTINGS_S0")));
            isThere = teller && teller->owner;
        } else if (!server.isBusy()) {
            return true;
        }
        if (!isThere)
            std::this_thread::sleep_for(std::min<std::chrono::milliseconds>(slice, 50ms));
        return isThere;
    });
    return isThere;
}

}  // namespace host
