#pragma once

#include <array>
#include <cstring>

#include "host/data_protection.h"

// The keys that the machine and its users keep in files. For the other files of src/host only.
namespace host {

struct SecretKey {
    std::array<unsigned char, 32> bytes{};

    ~SecretKey() { explicit_bzero(bytes.data(), bytes.size()); }
};

// 2: there is none and none was to be made; 5: not readable, or no right to make it; 13: damaged.
enum class IfMissing { Make, Fail };
Result<SecretKey> storedKey(KeyOf whose, IfMissing ifMissing);

}  // namespace host
