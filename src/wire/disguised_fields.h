#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>

// The fields of a short text that is passed from program to program on command lines and in
// settings. Its characters are exchanged for others, so that nobody reads a password at a glance.
// That is no protection: don't log these texts.
namespace wire {

using Fields = std::map<std::string, std::string>;

// What such a text begins with, and how the log calls it.
struct DisguisedFormat {
    size_t headerSize;  // the version "1" included
    size_t shortest;
    std::string_view typeName;
    std::string_view logName;
};

std::string disguiseFields(const Fields& fields);

// The fields behind the header. None, and a log line, when the text is damaged or lacks the field
// "k". Its letters may have lost their case on the way; those of the fields haven't.
std::optional<Fields> readDisguisedFields(std::string_view text, const DisguisedFormat& format);

}  // namespace wire
