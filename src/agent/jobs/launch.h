#pragma once

#include <filesystem>
#include <string>

#include "platform/dir.h"

namespace harlen {

// By this the agent knows what its jobs have written, wherever that is: a bit that means nothing on
// files.
inline constexpr auto outputMark = std::filesystem::perms::sticky_bit;

// Runs job_runner.exe with a job (JSON) in a directory of its own below `workBase`, which goes when
// it has ended. Throws std::exception when the job can't be run or is running already.
void runJob(std::string job, const CDir& workBase, const CDir& output,
            const std::string& httpProxyUrl);

}  // namespace harlen
