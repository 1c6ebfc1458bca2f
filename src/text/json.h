#pragma once

#include <nlohmann/json.hpp>
#include <string_view>

// Reads JSON from outside: what a peer has sent, or what stands in a file that anybody may have
// written. Discarded when it is none, or nests so deep that using it could exhaust the stack.
nlohmann::json parseJson(std::string_view text);

// The same for callers that log what is wrong with it: throws std::runtime_error with the place and
// the reason. The library's own errors quote the text, which may hold secrets; these don't.
nlohmann::json parseJsonOrThrow(std::string_view text);
