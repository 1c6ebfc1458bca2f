#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

// The text of an INI file. It is searched as it stands, which for a few reads is quicker than
// taking it apart, and changes touch only the lines concerned.
//
// Lines with ";" or "#" at the start are comments; what stands before the first section isn't
// seen. When a key occurs twice the first one counts. Names ignore the case of A to Z.
class IniText {
public:
    explicit IniText(std::string text) : m_text(std::move(text)) {}

    std::string take() { return std::move(m_text); }

    // Without white space around it.
    std::optional<std::string_view> value(std::string_view section, std::string_view key) const;
    // Names and value must fit into their lines.
    void setValue(std::string_view section, std::string_view key, std::string_view value);
    void removeValue(std::string_view section, std::string_view key);

    // With the sections below it, "name\...". An empty name means all.
    void removeSection(std::string_view name);

    std::vector<std::string> keys(std::string_view section) const;
    std::vector<std::string> sections() const;

    static bool canBeSection(std::string_view name);
    static bool canBeKey(std::string_view name);
    static bool canBeValue(std::string_view text);

private:
    class Lines;

    std::string m_text;
};

// A change that can be made at any time, or again.
struct IniEdit {
    std::string section;
    std::string key;                   // empty: the section with those below it
    std::optional<std::string> value;  // none: it goes

    void operator()(IniText& text) const;
    // Whether the other one needn't be made when this one follows.
    bool supersedes(const IniEdit& other) const;
    bool operator==(const IniEdit&) const = default;
};

// Whether a section is the other one or lies below it.
bool isSectionWithin(std::string_view section, std::string_view other);
