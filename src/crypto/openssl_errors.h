#pragma once

#include <string>

namespace crypto::util {

// For a call of OpenSSL that has failed: logs why, empties the thread's error queue and throws
// std::runtime_error with the message and the latest reason.
[[noreturn]] void throwOpenSSLErrors(std::string message);

}  // namespace crypto::util
