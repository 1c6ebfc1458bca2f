#pragma once

#include <string>

#include "ui/callback/cb_main_window.h"

// All that the program does when a shortcut of the callback button has started it: shows the wizard
// until the user closes it or the service ends. `endpoint` is that of the service.
//
// Returns the exit code of the process: 0, also when the user was told that there is no service;
// 1 after a failure that nobody expects; 2 when the wizard of this installation is open already in
// this session.
int runCallbackButtonUI(const std::string& endpoint, const std::string& callbackButtonId,
                        const CBMainWindow::SessionLauncher& launchSession);
