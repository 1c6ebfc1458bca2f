#include "agent/button/request.h"

#include <stdexcept>

#include "config/site_settings.h"
#include "dato/ar/detailed_error.h"
#include "log/log.h"
#include "nls/text.h"
#include "platform/environment.h"
#include "socket/http_signature.h"
#include "socket/http_text.h"
#include "text/json.h"
#include "text/token.h"

using nlohmann::json;
using namespace std::chrono_literals;

namespace harlen {
namespace {

constexpr auto jsonType = "application/json";
constexpr size_t largestAnswer = 16 << 20;

// Ids come from the command lines of users, whose requests the agent would sign.
std::string addressOf(const std::string& id) {
    if (id == "." || id == "..")
        throw std::runtime_error("no callback button can have the id " + id);
    return "/harlen_client/" + urlEncode(id) + "/";
}

json parse(const std::string& body) {
    json value = parseJson(body);
    if (value.is_discarded())
        throw std::runtime_error("the answer is not valid JSON");
    return value;
}

bool isSuccess(unsigned status) {
    return status >= 200 && status < 300;
}

void logResponse(const CHTTPResponse& response) {
    const unsigned status = response.getStatusCode();
    const std::string& body = response.getBody();
    LOG(HARLEN_CLIENT, DBG1) << "HTTP response -- " << status << " -- "
                             << (isSuccess(status) ? std::to_string(body.size()) + " bytes" : body);
}

std::string textOr(const std::string& fallback, const json& object, const char* member) {
    const bool isThere = object.contains(member) && object[member].is_string();
    return isThere ? object[member].get<std::string>() : fallback;
}

[[noreturn]] void throwRefusal(const CHTTPResponse& response) {
    const unsigned status = response.getStatusCode();
    if (status < 400 || status >= 600)
        throw std::runtime_error(
            TR("unhandled failure making #CALLBACK_BUTTON request (%1$d)", int(status)));

    const std::string header = response.getHeader("Content-Type");
    std::string_view parameters = header;
    const std::string_view type = popToken(parameters, ';');
    if (type != jsonType)
        throw std::runtime_error(
            TR("error while making #CALLBACK_BUTTON request with unhandled "
               "response content type -- %1$s",
               type));
    json answer = parse(response.getBody());
    std::string reason = answer["message"].get<std::string>();
    if (reason.empty())
        reason = answer["error"].get<std::string>();
    throw DetailedErrorException(reason.empty() ? "unknown" : reason,
                                 "Occurred while making callback button request");
}

}  // namespace

json makeCBHTTPRequest(HarlenClientLogicInterface& agent, CHTTPRequest::RequestType method,
                       const std::string& id, const std::string& page,
                       std::map<std::string, std::string> values) {
    TRACE(HARLEN_CLIENT, DBG1, "harlen::makeCBHTTPRequest");
    values["platform"] = CEnvironment::GetPlatformName();
    CHTTPRequest request(getSiteSetting("WWWHOST"), method, addressOf(id) + page);
    request.setHeader("Accept", jsonType);
    if (request.verb() == "POST") {
        request.setHeader("Content-Type", jsonType);
        request.setBody(json(values).dump());
    } else {
        request.setParameters(values);
    }
    signHTTPRequest(request, {}, agent.settings().authKey());

    const auto socket = agent.processInterface().connectionFactory().connectHTTP(true, 120);
    if (!socket)
        throw std::runtime_error("could not connect to the appliance");
    CHTTPResponse response = request.beginResponse(*socket, {1min});
    response.readBody(largestAnswer);
    logResponse(response);
    if (!isSuccess(response.getStatusCode()))
        throwRefusal(response);
    if (const std::string type = response.getHeader("Content-Type"); type != jsonType)
        throw std::runtime_error("unexpected content-type -- " + type);
    return parse(response.getBody());
}

ButtonTitles::ButtonTitles(const json& answer)
    : title(textOr("missing title", answer, "title")),
      shortTitle(textOr(title, answer, "short_title")) {}

}  // namespace harlen
