#pragma once

#include <set>
#include <string>
#include <string_view>

#include "socket/http_request.h"

// Adds headers by which the appliance sees that the request comes from somebody who has the key and
// that nobody has changed it. Call it when everything else about the request is final.
//
// Signed are the target, the host, the body and those of the extra headers that the request has.
void signHTTPRequest(CHTTPRequest& request, const std::set<std::string>& extraSignedHeaders,
                     std::string_view key);
