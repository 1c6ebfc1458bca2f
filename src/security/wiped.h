#pragma once

#include <memory>
#include <new>
#include <vector>

#include "host/secure_memory.h"

namespace security {

// Bytes that are zeroed before their memory is released, also when the vector grows. Good for all
// that is secret or made from secrets.
template <class T>
struct WipingAllocator : std::allocator<T> {
    WipingAllocator() = default;
    template <class U>
    WipingAllocator(const WipingAllocator<U>&) {}

    void deallocate(T* block, size_t count) {
        host::wipe(block, count * sizeof(T));
        std::allocator<T>::deallocate(block, count);
    }
};

template <class T>
using WipedVector = std::vector<T, WipingAllocator<T>>;

// The same in locked pages, which stay out of the swap file and of core dumps. Each vector takes
// a page at least and some system calls, so keep it for clear passwords and keys.
template <class T>
struct LockedAllocator : std::allocator<T> {
    LockedAllocator() = default;
    template <class U>
    LockedAllocator(const LockedAllocator<U>&) {}

    T* allocate(size_t count) {
        void* block = host::allocateLocked(count * sizeof(T));
        return block ? static_cast<T*>(block) : throw std::bad_alloc();
    }
    void deallocate(T* block, size_t count) { host::freeLocked(block, count * sizeof(T)); }
};

template <class T>
using LockedVector = std::vector<T, LockedAllocator<T>>;

}  // namespace security
