#pragma once

#include <concepts>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <type_traits>
#include <vector>

#include "dato/ar/values.h"
#include "dato/mo/attribute_set.h"
#include "platform/guid.h"
#include "runtime/clocks.h"
#include "text/escaped_text.h"
#include "text/strings.h"
#include "wire/harlen_client_types.h"

namespace wire {
class HarlenClient;
}

// The text of each type of value in a stable archive, and back. Reading never fails: a number that
// is none is 0, one out of range the nearest limit.
namespace harlen {

inline std::string toStableText(const std::string& value) {
    return value;
}
inline void fromStableText(const std::string& text, std::string& value) {
    value = text;
}

template <std::integral T>
std::string toStableText(T value) {
    return std::to_string(value);
}
template <std::integral T>
void fromStableText(const std::string& text, T& value) {
    if constexpr (std::same_as<T, bool>)
        value = stringToInt64(text) != 0;
    else
        value = stringToNumber<T>(text);
}

inline std::string toStableText(clocks::Seconds value) {
    return std::to_string(value);
}
inline void fromStableText(const std::string& text, clocks::Seconds& value) {
    value = stringToInt64(text);
}

template <class Enum>
    requires std::is_enum_v<Enum>
std::string toStableText(Enum value) {
    return std::to_string(int32_t(value));
}
// The low 32 bits count: the other side writes some of these numbers without a sign.
template <class Enum>
    requires std::is_enum_v<Enum>
void fromStableText(const std::string& text, Enum& value) {
    value = Enum(int32_t(stringToNumber<uint64_t>(text)));
}

// These have names; values without one are logged and count as 0.
std::string toStableText(HarlenClientInstallMode value);
void fromStableText(const std::string& text, HarlenClientInstallMode& value);
std::string toStableText(HarlenClientUnavailableReason value);
void fromStableText(const std::string& text, HarlenClientUnavailableReason& value);

// 32 digits without dashes. A text that is no GUID is logged and changes nothing.
std::string toStableText(const CGuid& value);
void fromStableText(const std::string& text, CGuid& value);

inline std::string toStableText(const std::map<std::string, std::string>& value) {
    return mapToEscapedText(value);
}
inline void fromStableText(const std::string& text, std::map<std::string, std::string>& value) {
    value = escapedTextToMap(text);
}

template <dato::ar::HasTextForm T>
std::string toStableText(const T& value) {
    return value.toString();
}
template <dato::ar::HasTextForm T>
void fromStableText(const std::string& text, T& value) {
    value = T::fromString(text);
}

template <dato::ar::HasTextForm T>
std::string toStableText(const std::optional<T>& value) {
    return value ? value->toString() : std::string();
}
template <dato::ar::HasTextForm T>
void fromStableText(const std::string& text, std::optional<T>& value) {
    value = text.empty() ? std::nullopt : std::optional(T::fromString(text));
}

template <dato::ar::HasTextForm T>
std::string toStableText(const std::vector<T>& items) {
    std::vector<std::string> texts;
    for (const T& item : items)
        texts.push_back(item.toString());
    return escapedVectorToText(texts);
}
template <dato::ar::HasTextForm T>
void fromStableText(const std::string& text, std::vector<T>& items) {
    items.clear();
    for (const std::string& item : escapedTextToVector(text))
        items.push_back(T::fromString(item));
}

// Those attributes that have a key in the endpoint record's archive, by their keys.
std::string toStableText(const dato::mo::AttributeSet<wire::HarlenClient>& value);
void fromStableText(const std::string& text, dato::mo::AttributeSet<wire::HarlenClient>& value);

}  // namespace harlen
