#pragma once

#include <string>
#include <string_view>

// Which characters may stand where in HTTP.

// For a query: everything but letters, digits, "-._~" and what is `kept` becomes "%" with two
// digits.
std::string urlEncode(std::string_view text, std::string_view kept = {});

// Of the name and of the value of a header.
bool isTokenText(std::string_view text);
bool isPrintableText(std::string_view text);

// What a log line may tell of a text from outside: its beginning.
std::string_view loggableText(std::string_view text);
// What a log line may tell of a header, whose name is in lower case, and of a request's target:
// "****" stands for what can be a secret.
std::string_view loggableValue(std::string_view name, std::string_view value);
std::string loggableTarget(std::string target);

// White space inside a line.
constexpr bool isBlank(char c) {
    return c == ' ' || c == '\t';
}
