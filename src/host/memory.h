#pragma once

namespace host {

// Returns what this process holds but doesn't use: free parts of its heap, and pages of its program
// and libraries that it can read again from their files. What it does need comes back at once, so
// this is for a process that works now and then and rests for long.
void releaseMemory();

}  // namespace host
