#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <system_error>
#include <utility>
#include <vector>

namespace net {

enum class uri_error {
    invalid_syntax = 1,
    not_enough_input = 10,
    non_hex_input = 11,
};

const std::error_category& uri_category();

struct uri_syntax_error : std::system_error {
    uri_syntax_error();
};

struct percent_decoding_error : std::system_error {
    explicit percent_decoding_error(uri_error error);
};

// The parts of an absolute URI (RFC 3986) as they are written, without the characters that set
// them apart. An IPv6 host keeps its brackets. The scheme is in lower case.
struct uri {
    // Throws uri_syntax_error.
    explicit uri(std::string_view text);

    // The pairs of the query in their order, decoded. Throws percent_decoding_error.
    std::vector<std::pair<std::string, std::string>> queryPairs() const;

    std::string scheme;
    std::optional<std::string> userInfo;
    std::optional<std::string> host;
    std::optional<std::string> port;
    std::string path;
    std::optional<std::string> query;
    std::optional<std::string> fragment;
};

}  // namespace net
