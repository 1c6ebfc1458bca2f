#pragma once

#include <string>

#include "agent/update/updater_client.h"
#include "crypto/signed_code.h"

// None when the program or package comes from a publisher that the site accepts, or why it mustn't
// run. The path is only for the log: to run what has been checked, give the opened file to `code`.
host::ErrorCode verifyInstallerSignature(const std::string& path, const SignedCode& code);

// Where the next build goes if not to the folder of this one. Set it before a downgrade to a build
// that lived elsewhere.
std::string& legacyInstallDir();

// Lets the updater run a downloaded installer. False when no accepted publisher has signed it: then
// it hasn't run. Throws what CAutoUpdaterClient::executeUpdateFile() does.
//
// The file is deleted as soon as nobody needs it. Only trusted users may be able to write to its
// folder.
bool runInstaller(CAutoUpdaterClient& updater, const FennorVersion& version, Installer& installer);
