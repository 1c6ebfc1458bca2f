#include "wire/fennor_version.h"

#include <array>

#include "text/strings.h"
#include "text/token.h"

namespace {

constexpr std::string_view unknown = "unknown_version";

// The first three parts; missing ones are empty.
std::array<std::string, 3> threeParts(std::string_view text, char separator) {
    std::array<std::string, 3> parts;
    for (std::string& part : parts)
        part = popToken(text, separator);
    return parts;
}

}  // namespace

FennorVersion::VersionNumbers FennorVersion::toVersionNumbers() const {
    const auto numbers = threeParts(version, '.');
    return {stringToInt(numbers[0]), stringToInt(numbers[1]), stringToInt(numbers[2])};
}

std::string FennorVersion::toString() const {
    return isValid() ? version + ";" + revision + ";" + date + ";" : std::string(unknown);
}

FennorVersion FennorVersion::fromString(std::string_view text) {
    if (text == unknown)
        return {};
    const auto parts = threeParts(text, ';');
    return {parts[0], parts[1], parts[2]};
}
