#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

// The attributes of a certificate's subject, in order: {"O", "Org"}, {"CN", "Name"}.
using NameAttributes = std::vector<std::pair<std::string, std::string>>;

// Is told what is wrong with a name, after the log.
class DNParserListener {
public:
    virtual ~DNParserListener() = default;

    virtual void invalidName() = 0;
    virtual void unableToParse(char character, size_t position) = 0;
    virtual void invalidAttribute(const std::string& attribute) = 0;
    virtual void invalidValue(const std::string& value) = 0;
};

// Reads a name such as "/C=US/O=Org/CN=Name" from the settings. The first character is always the
// separator. It may stand in a value between double quotes or behind a "\"; the quotes vanish,
// the "\" doesn't. A value between quotes can't be the last.
class DNParser {
public:
    explicit DNParser(std::string_view text, DNParserListener* listener = nullptr)
        : m_text(text), m_listener(listener) {}

    // Nothing when anything is wrong, which is logged. An attribute "oid." with nothing behind it
    // throws std::out_of_range.
    NameAttributes parse();

private:
    struct SyntaxError {};

    char at(size_t position) const { return position < m_text.size() ? m_text[position] : '\0'; }
    void skipSeparators();
    std::string readAttribute();
    std::string readValue();
    bool isValid(const NameAttributes& attributes) const;
    [[noreturn]] void unableToParse(char character, size_t position) const;

    const std::string m_text;
    DNParserListener* const m_listener;
    size_t m_position = 0;
};
