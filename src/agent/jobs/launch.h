#pragma once

#include <string>

#include "platform/dir.h"

namespace harlen {

// Runs job_runner.exe with a job (JSON) in a directory of its own below `workBase`, which goes when
// it has ended. Throws std::exception when the job can't be run or is running already.
void runJob(std::string job, const CDir& workBase, const CDir& output,
            const std::string& httpProxyUrl);

}  // namespace harlen
