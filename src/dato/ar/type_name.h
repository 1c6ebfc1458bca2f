#pragma once

#include <string>
#include <typeinfo>

// The qualified name of a type as the object model and error texts print it, without blanks:
// "wire::HarlenClient", "std::string", "unsignedint".
std::string cppTypeName(const std::type_info& type);
