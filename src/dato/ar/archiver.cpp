/*
 * Appends values to a string as text or binary. The constructor writes the escaped prefix, a pipe
 * and the letter of the mode; the values follow in the order of the calls. In text each value ends
 * with a pipe, while a binary string starts with its length and needs no escapes.
 */
#include "dato/ar/archiver.h"

#include <charconv>

namespace dato::ar {
namespace {

template <class T>
void appendDecimal(std::string& output, T number) {
    // The longest 64-bit numbers take 20 characters with their sign, which leaves room for the
    // pipe.
    char digits[24];
    char* end = std::to_chars(digits, digits + sizeof digits, number).ptr;
    *end++ = '|';
    output.append(digits, end);
}

}  // namespace

Archiver::Archiver(std::string& output, std::string_view prefix, bool textMode)
    : m_output(output), m_textMode(textMode) {
    writeDelimited(prefix, '|');
    m_output += textMode ? 'L' : 'B';
}

void Archiver::writeDelimited(std::string_view text, char delimiter) {
    if (text.find(delimiter) == text.npos && text.find('\\') == text.npos) {
        m_output += text;
    } else {
        for (char character : text) {
            if (character == delimiter || character == '\\')
                m_output += '\\';
            m_output += character;
        }
    }
    m_output += delimiter;
}

void Archiver::writeString(std::string_view text) {
    if (m_textMode)
        return writeDelimited(text, '|');
    writeVarint(text.size());
    m_output += text;
}

void Archiver::writeSigned(int64_t number) {
    appendDecimal(m_output, number);
}

void Archiver::writeUnsigned(uint64_t number) {
    appendDecimal(m_output, number);
}

// Seven bits a byte, the highest first; all bytes but the last have the top bit set.
void Archiver::writeVarint(uint64_t number) {
    // Ten groups of seven bits hold 64 bits. They are filled from the back, as the lowest come
    // first: 300 gives 0x2C, then 0x82.
    char bytes[10];
    char* const end = bytes + sizeof bytes;
    char* begin = end;
    *--begin = char(number & 0x7F);
    while (number >>= 7)
        *--begin = char(0x80 | (number & 0x7F));
    m_output.append(begin, end);
}

}  // namespace dato::ar
