#pragma once

#include <system_error>

// Failures of the account code. Besides its own two numbers the category takes those of the system,
// and says them in the system's words.
namespace netscan {

constexpr int InternalError = int(0xCFFFFFFF);  // without a number of its own
constexpr int OperationCanceled = int(0xCEFFFFFF);

const std::error_category& netscanCategory();
std::error_code makeNetscanErrorCode(int value);

}  // namespace netscan
