#pragma once

#include <compare>
#include <cstdint>
#include <string>

// The group that an item belongs to, as the appliance writes it: "vorla_group:shared:7". Ids of the
// same kind and number are equal, but each keeps its own text.
class VorlaGroupId {
public:
    enum Kind : int32_t { None, Private, Shared, External };

    VorlaGroupId() = default;
    static VorlaGroupId fromString(const std::string& text);

    const std::string& toString() const { return m_text; }
    Kind kind() const { return m_kind; }
    int number() const { return m_number; }

    bool operator==(const VorlaGroupId& other) const { return (*this <=> other) == 0; }
    std::strong_ordering operator<=>(const VorlaGroupId& other) const;

private:
    std::string m_text;
    Kind m_kind = None;
    int m_number = 0;
};
