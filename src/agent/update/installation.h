#pragma once

#include <string>
#include <vector>

#include "agent/common/logic_interface.h"
#include "crypto/signed_code.h"

// None when the program or package comes from a publisher that the site accepts, or why it mustn't
// run. The path is only for the log: to run what has been checked, give the opened file to `code`.
host::ErrorCode verifyInstallerSignature(const std::string& path, const SignedCode& code);

// Where the next build goes if not to the folder of this one. Set it before a downgrade to a build
// that lived elsewhere.
std::string& legacyInstallDir();

namespace harlen {

// What becomes of the agent while an installer runs. The numbers come from the appliance.
enum class ExecuteBehavior : int64_t {
    EndAgent = 1,
    Wait = 2,  // a package's success ends it, too
    GoOn = 3,
};

struct Installer {
    std::string path;
    std::vector<std::string> arguments;
    ExecuteBehavior behavior;
};

// Runs a downloaded installer, or leaves that to the manager of a drone. False when no accepted
// publisher has signed it: then it hasn't run. Throws std::runtime_error when it fails and when the
// thread is asked to stop meanwhile; the installer goes on then.
//
// The file is deleted as soon as nobody needs it. Only trusted users may be able to write to its
// folder.
bool executeUpdateFile(HarlenClientLogicInterface& logic, const FennorVersion& version,
                       const Installer& installer);

}  // namespace harlen
