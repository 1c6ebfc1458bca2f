#pragma once

#include <compare>
#include <string>
#include <string_view>

// The version of the agent or of the appliance. It is ordered as text: "10.0" comes before "9.0".
struct FennorVersion {
    std::string version;  // "22.3.1"
    std::string revision;
    std::string date;

    struct VersionNumbers {
        int first;
        int second;
        int third;

        auto operator<=>(const VersionNumbers&) const = default;
    };
    // Those in `version`, ordered as numbers. What is missing is 0.
    VersionNumbers toVersionNumbers() const;

    bool isValid() const { return !version.empty() && !revision.empty() && !date.empty(); }

    // "22.3.1;r5;2024-01-02;", or "unknown_version" unless it is valid.
    std::string toString() const;
    static FennorVersion fromString(std::string_view text);

    auto operator<=>(const FennorVersion&) const = default;
};
