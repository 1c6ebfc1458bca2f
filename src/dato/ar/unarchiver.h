#pragma once

#include <concepts>
#include <cstdint>
#include <limits>
#include <stdexcept>
#include <string>
#include <string_view>
#include <type_traits>
#include <typeinfo>

namespace dato::ar {

class Unarchiver;

// What was wrong with an archive, where, and the bytes around that place.
class UnarchiveError : public std::runtime_error {
public:
    UnarchiveError(const Unarchiver& in, std::string_view failure,
                   const std::type_info* type = nullptr);
};

// Reads what an Archiver wrote, in the same order; text and binary archives alike. Anything that
// can't be read throws UnarchiveError; a text where a number should be reads as 0.
//
//     Unarchiver in(text);
//     std::string name;
//     int count;
//     in >> name >> count;
class Unarchiver {
public:
    // `input` must outlive the unarchiver. What lies before `start` isn't the archive's.
    explicit Unarchiver(const std::string& input, size_t start = 0);
    explicit Unarchiver(const std::string&& input, size_t start = 0) = delete;

    const std::string& input() const { return m_input; }
    const std::string& prefix() const { return m_prefix; }
    bool textMode() const { return m_textMode; }

    // A caller that reads ahead keeps the position and sets it back.
    size_t position() const { return m_position; }
    void setPosition(size_t position) { m_position = position; }
    // Errors quote the input around the place that they complain about, unless it holds secrets.
    void hideInput() { m_isHidden = true; }
    bool isHidden() const { return m_isHidden; }
    std::string_view rest() const { return std::string_view(m_input).substr(m_position); }

    // Lists and maps that claim more are refused. An item may take a hundred times the memory of
    // its text.
    static constexpr uint64_t anyNumber = std::numeric_limits<uint64_t>::max();
    void limitItems(uint64_t most) { m_mostItems = most; }

    // Up to the first delimiter without a backslash before it, which is consumed too. False, with
    // nothing consumed, when there is none.
    bool readDelimited(std::string& text, char delimiter);
    // Brackets and commas, which only text archives have. They tell nothing, so they may be any.
    void skipPunctuation() {
        if (m_textMode && m_position < m_input.size())
            ++m_position;
    }

    void readString(std::string& text);
    // `type` is named in the error. Exists for bool and numbers of 8, 32 and 64 bits.
    template <std::integral T>
    T readNumber(const std::type_info& type = typeid(T));
    // How many items of a list or map follow.
    uint64_t readCount();
    // Whether a std::optional of `type` holds a value.
    bool readPresence(const std::type_info& type);

private:
    template <std::integral T>
    bool tryReadNumber(T& number);
    bool readVarint(uint64_t& number);

    const std::string& m_input;
    size_t m_position = 0;
    std::string m_prefix;
    bool m_textMode = true;
    bool m_isHidden = false;
    uint64_t m_mostItems = anyNumber;
};

inline Unarchiver& operator>>(Unarchiver& in, std::string& text) {
    in.readString(text);
    return in;
}

template <std::integral T>
Unarchiver& operator>>(Unarchiver& in, T& number) {
    number = in.readNumber<T>();
    return in;
}

template <class Enum>
    requires std::is_enum_v<Enum>
Unarchiver& operator>>(Unarchiver& in, Enum& value) {
    value = Enum(in.readNumber<int>(typeid(Enum)));
    return in;
}

}  // namespace dato::ar
