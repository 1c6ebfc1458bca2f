#pragma once

#include <cstddef>
#include <span>

#include "host/error.h"

namespace host {

// Memory for secrets: whole pages that are neither swapped out nor written to a core dump. It is
// dear, so keep it for what is secret, and for short. Where the system locks no more pages the
// block is given all the same.
void* allocateLocked(size_t size);          // null when there is none
void freeLocked(void* block, size_t size);  // wipes; null is fine

void wipe(void* block, size_t size);  // never optimised away

// Who can read protected memory again: this process, every process of this machine, or those of
// the same session.
enum class Within { Process = 0, Machine = 1, Session = 2 };

// Encrypts a block in place while nobody uses it. Its length is a multiple of 16, else
// BadParameter. What was protected elsewhere, or with another reach, comes back as garbage without
// an error.
ErrorCode protectMemory(std::span<std::byte> block, Within reach);
ErrorCode unprotectMemory(std::span<std::byte> block, Within reach);

}  // namespace host
