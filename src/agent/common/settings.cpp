#include "agent/common/settings.h"

#include <concepts>
#include <stdexcept>
#include <type_traits>

#include "dato/ar/archive_text.h"
#include "text/escaped_text.h"
#include "text/json.h"
#include "text/strings.h"

namespace harlen {
namespace {

constexpr std::string_view deploySection = "MassDeploySettings";
constexpr std::string_view deployKey = "deployTimeInfo";

template <class T>
std::string toText(const T& value) {
    if constexpr (std::same_as<T, std::string>)
        return value;
    else if constexpr (std::integral<T>)
        return std::to_string(value);
    else if constexpr (std::is_enum_v<T>)
        return std::to_string(int(value));
    else if constexpr (std::same_as<T, HarlenClientSettings::TextMap>)
        return mapToEscapedText(value);
    else
        return dato::ar::archiveToString(value);
}

template <class T>
T fromText(const std::string& text) {
    if constexpr (std::same_as<T, std::string>)
        return text;
    else if constexpr (std::same_as<T, bool>)
        return stringToInt(text) > 0;
    else if constexpr (std::integral<T>)
        return stringToNumber<T>(text);
    else if constexpr (std::is_enum_v<T>)
        return T(stringToNumber<int>(text));
    else if constexpr (std::same_as<T, HarlenClientSettings::TextMap>)
        return escapedTextToMap(text);
    else
        return dato::ar::unarchiveFromString<T>(text);
}

}  // namespace

template <class T>
T HarlenClientSettings::read(std::string_view key, T fallback) const {
    const std::string text = m_db.getValue(key);
    return text.empty() ? std::move(fallback) : fromText<T>(text);
}

template <class T>
bool HarlenClientSettings::write(std::string_view key, const T& value) {
    return m_db.setValue(key, toText(value));
}

#define INSTANTIATE(type_)                                                        \
    template type_ HarlenClientSettings::read(std::string_view key, type_) const; \
    template bool HarlenClientSettings::write(std::string_view key, const type_&)
INSTANTIATE(std::string);
INSTANTIATE(bool);
INSTANTIATE(int);
INSTANTIATE(int64_t);
INSTANTIATE(uint64_t);
INSTANTIATE(Removal);
INSTANTIATE(HarlenClientSettings::TextMap);
INSTANTIATE(HarlenClientSettings::Nodes);
INSTANTIATE(HarlenClientSettings::Node);
#undef INSTANTIATE

HarlenClientConnectionType HarlenClientSettings::connectionType() const {
    const bool isPassive =
        read<int>("connection_type", 0) == int(HarlenClientConnectionType::Passive);
    return isPassive ? HarlenClientConnectionType::Passive : HarlenClientConnectionType::Active;
}

bool HarlenClientSettings::setConnectionType(HarlenClientConnectionType type) {
    return write("connection_type", int(type));
}

nlohmann::json HarlenClientSettings::scopedSystemId() const {
    const std::string text = m_db.getValue("scoped_system_id");
    if (text.empty())
        throw std::runtime_error("the value is empty -- it should have been set earlier");
    return parseJsonOrThrow(text);
}

bool HarlenClientSettings::setScopedSystemId(const nlohmann::json& id) {
    return write("scoped_system_id", id.dump());
}

wire::HarlenClientDeployTimeInfo HarlenClientSettings::deployTimeInfo() const {
    const std::string text = m_db.getValue(deployKey, {}, deploySection);
    if (text.empty())
        return {};
    return dato::ar::unarchiveFromString<wire::HarlenClientDeployTimeInfo>(text);
}

bool HarlenClientSettings::setDeployTimeInfo(const wire::HarlenClientDeployTimeInfo& info) {
    return m_db.setValue(deployKey, dato::ar::archiveToString(info), deploySection);
}

void HarlenClientSettings::clearDeployTimeInfo() {
    m_db.setValue(deployKey, {}, deploySection);
}

}  // namespace harlen
