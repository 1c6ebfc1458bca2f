#pragma once

#include <atomic>
#include <string_view>

// What happens when the program crashes: it leaves a file that tells where and tells somebody.
namespace host {

// From now on a crash writes the signal, the registers, the memory map and the stack of the crashed
// thread, without the program's arguments and environment, to a new file in the folder, NAME.dmp,
// which only its user can read. Then it starts `uploader` with the arguments "-sendcrash", the
// first, and the file's path, waits for it up to a minute and ends the process with 128 + signal.
// While `enabled` is false a crash just ends the process.
void handleCrashes(std::string_view folder, std::string_view uploader,
                   const std::atomic<bool>& enabled);

// Lets the calling thread crash by using up its stack and still be handled.
void prepareThreadForCrash();

}  // namespace host
