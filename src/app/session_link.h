#pragma once

#include <string>

namespace dharl {

// What the links begin with by which a web page starts a session: "harlen-acme".
std::string urlSchemeName();

}  // namespace dharl
