#include "wire/vorla_group_id.h"

#include <string_view>
#include <tuple>

#include "text/strings.h"

namespace {

constexpr std::pair<std::string_view, VorlaGroupId::Kind> prefixes[] = {
    {"vorla_group:private:", VorlaGroupId::Private},
    {"vorla_group:shared:", VorlaGroupId::Shared},
    {"vorla_group:external:", VorlaGroupId::External},
};

}  // namespace

VorlaGroupId VorlaGroupId::fromString(const std::string& text) {
    VorlaGroupId id;
    id.m_text = text;
    for (const auto& [prefix, kind] : prefixes) {
        if (text.size() > prefix.size() && text.starts_with(prefix)) {
            id.m_kind = kind;
            id.m_number = stringToInt(std::string_view(text).substr(prefix.size()));
        }
    }
    return id;
}

std::strong_ordering VorlaGroupId::operator<=>(const VorlaGroupId& other) const {
    return std::tie(m_kind, m_number) <=> std::tie(other.m_kind, other.m_number);
}
