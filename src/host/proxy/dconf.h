#pragma once

#include <map>
#include <string>
#include <string_view>

namespace host {

// What people have changed of GNOME's settings, by the paths of the keys ("/system/proxy/mode"), of
// which only those that begin with the prefix are returned. `database` is the content of
// ~/.config/dconf/user or of a file in /etc/dconf/db; what makes no sense there is left out.
//
// All are texts: "web.test", "8080", and of a list the items with a line feed behind each.
std::map<std::string, std::string> readDconf(std::string_view database, std::string_view prefix);

// The keys that an administrator has locked there, with empty values: what users have is void.
std::map<std::string, std::string> locksInDconf(std::string_view database, std::string_view prefix);

}  // namespace host
