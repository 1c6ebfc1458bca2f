#pragma once

#include <cstdint>
#include <system_error>

// What makes a std::system_error of the numbers that src/host fails with.
namespace misc::win32 {

const std::error_category& Win32Category();
const std::error_category& NtStatusCategory();
const std::error_category& HResultCategory();

std::error_code makeWin32ErrorCode(uint32_t code);
std::error_code makeNtStatusErrorCode(uint32_t code);
std::error_code makeHResultErrorCode(uint32_t code);

}  // namespace misc::win32
