#pragma once

#include <optional>
#include <string>

// The links by which a web page starts a session: "harlen-acme:?supportSessionStartInfo=...".

namespace dharl {

// What such a link says of the session. Nothing when it is another kind of link, which is logged.
// Throws net::uri_syntax_error and net::percent_decoding_error.
std::optional<std::string> startInfoOf(std::string_view link);

}  // namespace dharl

// Has this program open such links, for all users or for this one, or no longer. What goes wrong is
// logged.
void setup_url_associations(bool machineWide);
void cleanup_url_associations(bool machineWide);
