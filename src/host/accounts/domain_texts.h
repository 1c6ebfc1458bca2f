#pragma once

#include <string>
#include <string_view>

// How the servers of a domain write names and ids, for harlen-domain.
namespace host::domain {

std::string escaped(std::string_view text);  // to search for it

// "{...}" and "S-1-...", from their bytes. Empty when they are none.
std::string guidText(std::string_view bytes);
std::string sidText(std::string_view bytes);

// "DC=corp,DC=example" is "corp.example".
std::string dnsNameOf(std::string_view distinguishedName);
// The second name in "CN=DC1,CN=Servers,CN=Berlin,CN=Sites,...", counted from 0.
std::string partOf(std::string_view distinguishedName, size_t index);

// Where a server finds the machine that has asked it for "netlogon", or itself when it can't tell.
std::string siteIn(std::string_view netlogon);

}  // namespace host::domain
