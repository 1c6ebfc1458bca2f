#pragma once

#include <map>
#include <string>

namespace host {

// Mount point of each local disk, with the percentage that is used. "/" is always among them, what
// can be taken out isn't, such as a USB stick. A disk that hasn't answered after a second is left
// out, and keeps nobody waiting again.
std::map<std::string, std::string> fixedDrives();

}  // namespace host
