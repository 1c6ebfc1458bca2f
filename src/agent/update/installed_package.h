#pragma once

#include <string>

// The installer can only replace a product whose own package it still finds. When that has been
// deleted, this puts the agent's copy of it (the setting "original_msi") in its place. What goes
// wrong is only logged: the upgrade may work without.
void restoreInstalledPackage(const std::string& product, const std::string& copy, bool machineWide);
