#pragma once

#include "platform/dir.h"

// Tells the process where the agent keeps its data, once at its start, and makes that folder
// when it is missing. Throws std::runtime_error when it can't.
void setupAppDataDir(const CPath& path, const FilePerms& perms = {});

// Where things lie.
namespace CEnvironment {

const CPath& GetExePath();  // of the running program, also after an upgrade has replaced it
CDir GetExeDir();
CDir GetBaseDir();  // what is installed beside the program, or where its start has said
void SetBaseDir(const CDir& folder);

// The folder of setupAppDataDir(), the program's without one, and two in it, made on demand.
CDir GetAppDataDir();
CDir GetTempDir();
CDir GetCacheDir();

// Those of the user that the thread acts for.
CDir GetHomeDir();
CDir GetDesktopDir();
CDir GetSystemTempDir();
// The same one for everybody from now on, for a program that is given a folder of its own.
void SetSystemTempDir(const CDir& folder);

CDir GetWindowsDir();  // the machine's configuration of the agent

// The data folder of all users or of the present one. When this thread can't write there, another
// one where it can.
CDir GetWritableProbeDir(bool common);

}  // namespace CEnvironment
