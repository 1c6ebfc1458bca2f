#pragma once

#include <concepts>
#include <cstdint>
#include <string>
#include <string_view>
#include <type_traits>

namespace dato::ar {

// Text and binary archives carry the same values. Everything that this program writes is text.
inline constexpr bool defaultTextMode = true;

// Appends values to a string, one behind the other, without names or types: whoever reads them
// back asks for the same types in the same order.
//
//     std::string text;
//     Archiver out(text);
//     out << "a|b" << 5;      // |La\|b|5|
//
// Numbers, texts and enumerations are written here, what is made of them in ar/values.h. A type
// of your own gets an operator<< and an operator>> beside it.
class Archiver {
public:
    // `output` must outlive the archiver, which only appends to it.
    explicit Archiver(std::string& output, std::string_view prefix = {},
                      bool textMode = defaultTextMode);

    bool textMode() const { return m_textMode; }

    // The text with a backslash before each delimiter and backslash in it, then the delimiter.
    void writeDelimited(std::string_view text, char delimiter);
    void writeRaw(std::string_view bytes) { m_output += bytes; }
    // Brackets and commas, which only text archives have.
    void writePunctuation(char character) {
        if (m_textMode)
            m_output += character;
    }

    void writeString(std::string_view text);
    template <std::integral T>
    void writeNumber(T number) {
        if (m_textMode)
            writeDecimal(number);
        else if constexpr (std::same_as<T, bool>)
            writeVarint(number);
        else
            writeVarint(std::make_unsigned_t<T>(number));
    }

private:
    template <std::integral T>
    void writeDecimal(T number) {
        if constexpr (std::is_signed_v<T>)
            writeSigned(number);
        else
            writeUnsigned(number);
    }
    void writeSigned(int64_t number);
    void writeUnsigned(uint64_t number);
    void writeVarint(uint64_t number);

    std::string& m_output;
    bool m_textMode;
};

inline Archiver& operator<<(Archiver& out, std::string_view text) {
    out.writeString(text);
    return out;
}

template <std::integral T>
Archiver& operator<<(Archiver& out, T number) {
    out.writeNumber(number);
    return out;
}

template <class Enum>
    requires std::is_enum_v<Enum>
Archiver& operator<<(Archiver& out, Enum value) {
    out.writeNumber(int(value));
    return out;
}

}  // namespace dato::ar
