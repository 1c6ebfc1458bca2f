#include "agent/archive/stable_text.h"

#include <string_view>

#include "agent/archive/archivers.h"
#include "log/log.h"

namespace harlen {
namespace {

// By their numbers.
constexpr std::string_view installModes[] = {"unknown", "user", "service"};
constexpr std::string_view unavailableReasons[] = {"none", "disabled"};

template <class Enum, size_t count>
std::string nameOf(Enum value, const std::string_view (&names)[count], std::string_view what) {
    const auto number = int32_t(value);
    if (number >= 0 && size_t(number) < count)
        return std::string(names[number]);
    LOG(HARLEN_CLIENT, WARNING) << "Ignoring harlen client " << what << " value: " << number;
    return std::string(names[0]);
}

template <class Enum, size_t count>
Enum valueOf(const std::string& name, const std::string_view (&names)[count],
             std::string_view what) {
    for (size_t i = 0; i < count; ++i) {
        if (names[i] == name)
            return Enum(i);
    }
    LOG(HARLEN_CLIENT, WARNING) << "Ignoring harlen client " << what << ": " << name;
    return Enum(0);
}

}  // namespace

std::string toStableText(HarlenClientInstallMode value) {
    return nameOf(value, installModes, "install mode");
}

void fromStableText(const std::string& text, HarlenClientInstallMode& value) {
    value = valueOf<HarlenClientInstallMode>(text, installModes, "install mode");
}

std::string toStableText(HarlenClientUnavailableReason value) {
    return nameOf(value, unavailableReasons, "unavailable reason");
}

void fromStableText(const std::string& text, HarlenClientUnavailableReason& value) {
    value = valueOf<HarlenClientUnavailableReason>(text, unavailableReasons, "unavailable reason");
}

std::string toStableText(const CGuid& value) {
    return value.toDigits();
}

void fromStableText(const std::string& text, CGuid& value) {
    try {
        value = CGuid::fromString(text);
    } catch (const std::exception& error) {
        LOG(HARLEN_CLIENT, ERROR) << "Failed to convert [" << text
                                  << "] to a guid successfully, error = " << error.what();
    }
}

std::string toStableText(const dato::mo::AttributeSet<wire::HarlenClient>& value) {
    return escapedSetToText(HarlenClientStableArchiver().keysOf(value));
}

void fromStableText(const std::string& text, dato::mo::AttributeSet<wire::HarlenClient>& value) {
    value = HarlenClientStableArchiver().attributesOf(escapedTextToSet(text));
}

}  // namespace harlen
