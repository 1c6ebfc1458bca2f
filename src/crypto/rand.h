#pragma once

#include <cstddef>

namespace crypto::rand {

class Engine {
public:
    // Fills the buffer with bytes that nobody can guess, good for keys too, and returns it. Throws
    // std::runtime_error when there are none; don't use the buffer then.
    void* fill(void* buffer, size_t length) const;
};

const Engine& engine();

}  // namespace crypto::rand
