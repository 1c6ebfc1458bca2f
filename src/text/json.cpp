#include "text/json.h"

#include <stdexcept>
#include <string>

using nlohmann::json;

namespace {

bool isTooDeep(std::string_view text) {
    constexpr int mostLevels = 1000;
    int levels = 0;
    bool isInText = false;
    for (size_t i = 0; i < text.size(); ++i) {
        const char c = text[i];
        if (c == '\\')
            ++i;
        else if (c == '"')
            isInText = !isInText;
        else if (!isInText && (c == '{' || c == '['))
            ++levels;
        else if (!isInText && (c == '}' || c == ']'))
            --levels;
        if (levels > mostLevels)
            return true;
    }
    return false;
}

}  // namespace

json parseJson(std::string_view text) {
    return isTooDeep(text) ? json(json::value_t::discarded) : json::parse(text, nullptr, false);
}

json parseJsonOrThrow(std::string_view text) {
    if (isTooDeep(text))
        throw std::runtime_error("the JSON is nested too deeply");
    try {
        return json::parse(text);
    } catch (const json::parse_error& error) {
        const std::string reason = error.what();
        throw std::runtime_error(reason.substr(0, reason.find("; last read:")));
    } catch (const json::out_of_range&) {
        throw std::runtime_error("the JSON has a number that is too large");
    }
}
