#pragma once

#include <nlohmann/json.hpp>
#include <stdexcept>
#include <string>

namespace harlen {

// Reads JSON that may hold secrets. The library's own errors quote the text up to the fault, these
// don't, so that they can be logged.
inline nlohmann::json parseMessage(const std::string& text) {
    try {
        return nlohmann::json::parse(text);
    } catch (const nlohmann::json::parse_error& error) {
        const std::string reason = error.what();
        throw std::runtime_error(reason.substr(0, reason.find("; last read:")));
    }
}

}  // namespace harlen
