#pragma once

#include <string>
#include <string_view>

// The plain text of a message in BBCode, such as "Call [url]123[/url] [b]now[/b]". Tags that we
// don't know stay in the text.
std::string bbcodeToText(std::string_view message);
