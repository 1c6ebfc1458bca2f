#pragma once

#include <optional>
#include <string>

namespace dharl {

// What the links begin with by which a web page starts a session: "harlen-acme". In lower case, as
// the letters' case means nothing in links.
std::string urlSchemeName();

// What such a link says of the session. Nothing when it is another kind of link, which is logged.
// Throws net::uri_syntax_error and net::percent_decoding_error.
std::optional<std::string> startInfoOf(std::string_view link);

}  // namespace dharl
