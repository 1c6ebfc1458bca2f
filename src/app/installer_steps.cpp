#include "app/installer_steps.h"

#include "agent/button/callback_button_deployer.h"
#include "app/legacy_installation.h"
#include "app/session_link.h"
#include "host/shell/shortcuts.h"
#include "log/log.h"
#include "platform/folders.h"

namespace {

void cleanup_tmp_data() {
    TRACE(HARLEN_CLIENT, DBG1, "cleanup_tmp_data");
    CEnvironment::GetCacheDir().removeTreeFiltered();
    CEnvironment::GetTempDir().removeTreeFiltered();
}

}  // namespace

void installer_system_setup() {
    TRACE(HARLEN_CLIENT, DBG1, "installer_system_setup");
    upgrade_from_nsis();
    setup_url_associations(true);
    harlen::renew_callback_buttons();
}

void installer_user_setup() {
    TRACE(HARLEN_CLIENT, DBG1, "installer_user_setup");
    upgrade_from_nsis();
    setup_url_associations(false);
    harlen::renew_callback_buttons();
}

void installer_system_cleanup() {
    TRACE(HARLEN_CLIENT, DBG1, "installer_system_cleanup");
    cleanup_url_associations(true);
    cleanup_tmp_data();
    harlen::cleanup_callback_buttons();
    host::clearHomes();
}

void installer_user_cleanup() {
    TRACE(HARLEN_CLIENT, DBG1, "installer_user_cleanup");
    cleanup_url_associations(false);
    cleanup_tmp_data();
    harlen::cleanup_callback_buttons();
}
