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

// Make: also in the place of a damaged one. NotFound: there is none and none was to be made;
// NotAllowed: it is not readable, or there is no right to make it; BadData: damaged.
enum class IfMissing { Make, Fail };
Result<SecretKey> storedKey(KeyOf whose, IfMissing ifMissing);

}  // namespace host
