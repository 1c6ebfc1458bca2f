/*
 * Splits a distinguished name into pairs of attribute and value in one pass over the text. The
 * reading methods share one cursor, m_position, and each starts where the one before it stopped,
 * so their order in parse() matters. Text that can't be read ends in a SyntaxError, which parse()
 * turns into an empty result. Pairs that could be read are then checked by isValid(), so a caller
 * gets all of them or none.
 */
#include "crypto/dn_parser.h"

#include <algorithm>

#include "log/log.h"
#include "text/strings.h"

namespace {

constexpr char escape = '\\';
constexpr char quote = '"';

bool isAttributeCharacter(char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-' ||
           c == '.';
}

bool isValueCharacter(char c) {
    return (c >= ' ' && c <= '~') || (c >= '\t' && c <= '\r');
}

bool isOID(std::string_view attribute) {
    const std::string digits(attribute.substr(startsWith(attribute, "oid.", false) ? 4 : 0));
    return digits.at(0) != '.' && digits.find_first_not_of("0123456789.") == digits.npos;
}

// A quote is lone unless an odd number of backslashes stands right before it: a\"b passes, but in
// a\\"b the first backslash escapes the second and the quote is found.
bool hasLoneQuote(std::string_view value) {
    bool escaped = false;
    for (const char c : value) {
        if (c == quote && !escaped)
            return true;
        escaped = c == escape && !escaped;
    }
    return false;
}

}  // namespace

NameAttributes DNParser::parse() {
    NameAttributes attributes;
    if (at(0) == '\0')
        return attributes;
    try {
        for (m_position = 0; m_position < m_text.size();) {
            skipSeparators();
            std::string attribute = readAttribute();
            ++m_position;
            // Separators before a value are dropped too, so "/CN=/O=x" gives CN the value "O=x".
            skipSeparators();
            std::string value = readValue();
            LOG(TEST, INFO) << value;
            attributes.emplace_back(std::move(attribute), std::move(value));
        }
    } catch (const SyntaxError&) {
        return {};
    }
    return isValid(attributes) ? attributes : NameAttributes();
}

bool DNParser::isValid(const NameAttributes& attributes) const {
    bool valid = true;
    // Goes on after a bad pair, so that the listener hears of each one.
    for (const auto& [attribute, value] : attributes) {
        if (!isOID(attribute) && attribute.find('.') != attribute.npos) {
            LOG(UTIL, ERROR) << "Invalid attribute: " << attribute << '.';
            if (m_listener)
                m_listener->invalidAttribute(attribute);
            valid = false;
        }
        if (hasLoneQuote(value)) {
            LOG(UTIL, ERROR) << "Invalid value: " << value << '.';
            if (m_listener)
                m_listener->invalidValue(value);
            valid = false;
        }
    }
    return valid;
}

void DNParser::skipSeparators() {
    // The array has no terminating null, hence the explicit length below. When nothing else
    // follows, npos becomes the size of the text.
    const char skipped[] = {' ', '\r', '\n', m_text[0]};
    m_position =
        std::min(m_text.find_first_not_of(skipped, m_position, sizeof skipped), m_text.size());
}

std::string DNParser::readAttribute() {
    const size_t start = m_position;
    while (isAttributeCharacter(at(m_position)))
        ++m_position;
    // "/C_D=x" fails here at position 2. "/C" passes this test and counts as an invalid name
    // below.
    if (m_position == start || (m_position < m_text.size() && m_text[m_position] != '='))
        unableToParse(at(m_position), m_position);
    if (m_position == m_text.size()) {
        LOG(UTIL, ERROR) << "Invalid name: " << m_text << '.';
        if (m_listener)
            m_listener->invalidName();
        throw SyntaxError();
    }
    return m_text.substr(start, m_position - start);
}

std::string DNParser::readValue() {
    const size_t start = m_position;
    bool escaping = false;
    bool quoted = false;
    for (; m_position < m_text.size(); ++m_position) {
        const char c = m_text[m_position];
        if (!escaping) {
            // Only a quote in first place opens a quoted value. One further on, as in Or"g, is
            // read like any other character and left to isValid().
            if (c == quote && m_position == start) {
                quoted = true;
            } else if (c == quote && quoted) {
                quoted = false;
                if (at(m_position + 1) != m_text[0])
                    unableToParse(at(m_position + 1), m_position);
            } else if (c == m_text[0] && !quoted) {
                break;
            }
        }
        escaping = c == escape && !escaping;
        if (!isValueCharacter(c))
            unableToParse(at(m_position), m_position);
    }
    if (m_position == start || escaping || quoted)
        unableToParse(at(m_position), m_position);
    return std::string(unquote({m_text.data() + start, m_position - start}, quote, escape));
}

void DNParser::unableToParse(char character, size_t position) const {
    LOG(UTIL, ERROR) << "Unable to parse name: " << m_text << " char: " << character
                     << " at: " << position << '.';
    if (m_listener)
        m_listener->unableToParse(character, position);
    throw SyntaxError();
}
