#pragma once

#include <string>

// What the directory knows of this machine. Empty when it belongs to no domain, or when a fact
// can't be had, which is logged.
namespace misc::win32::ADInfo {

// Without braces: "00112233-4455-6677-8899-aabbccddeeff".
std::string ComputerADUniqueId();
std::string DomainUniqueId();  // throws std::runtime_error when no directory server answers

std::string ComputerDistinguishedName();
std::string DomainDistinguishedName();

}  // namespace misc::win32::ADInfo
