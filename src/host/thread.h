#pragma once

#include <cstdint>
#include <string_view>

// What the system knows of a thread; runtime/thread.h has the threads themselves.
namespace host {

// Names the calling thread for debuggers and `ps`. The system keeps 15 bytes, AThread the whole.
void nameThread(std::string_view name);

// The calling thread's number, unique on the machine while the thread lives.
uint32_t threadId();

}  // namespace host
