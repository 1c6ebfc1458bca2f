#pragma once

// What the installer has the program do, once for the machine and once for the user who installs
// it: links start sessions afterwards, or no longer.
void installer_system_setup();
void installer_user_setup();
void installer_system_cleanup();
void installer_user_cleanup();
