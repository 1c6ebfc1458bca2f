#pragma once

#include <map>
#include <nlohmann/json.hpp>
#include <string>

#include "agent/common/logic_interface.h"
#include "socket/http_request.h"

namespace harlen {

// Asks the appliance's web side about the callback button that it knows by the id, and signs with
// the agent's key. The values, and the platform with them, go into the query of a GET or as an
// object into the body of a POST. The page stands below the address of the id.
//
// Blocks for minutes when the line is bad; a thread that is asked to stop waits no longer. Throws a
// DetailedErrorException with what the appliance has against the request, and another
// std::exception when there is no answer or it isn't JSON.
nlohmann::json makeCBHTTPRequest(HarlenClientLogicInterface& agent,
                                 CHTTPRequest::RequestType method, const std::string& id,
                                 const std::string& page,
                                 std::map<std::string, std::string> values);

// What the appliance calls a callback button, in an answer about it.
struct ButtonTitles {
    explicit ButtonTitles(const nlohmann::json& answer);

    std::string title, shortTitle;
};

}  // namespace harlen
