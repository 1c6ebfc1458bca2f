#pragma once

#include <concepts>
#include <cstdint>
#include <span>
#include <string_view>
#include <type_traits>
#include <variant>

namespace nls {

// What a caller gives to a text with directives: a number, a character or a text, UTF-8 or UTF-16.
// It knows its type, because the directives may be those of a downloaded translation. Refers to
// the caller's text.
class Argument {
public:
    struct Integer {
        int64_t value;
        bool is64Bit;
    };
    using Value =
        std::variant<Integer, double, char, char16_t, std::string_view, std::u16string_view>;

    template <class T>
    Argument(const T& value) : m_value(typed(value)) {}

    template <class T>
    const T* as() const {
        return std::get_if<T>(&m_value);
    }

private:
    template <class T>
    static Value typed(const T& value) {
        if constexpr (std::same_as<T, char> || std::same_as<T, char16_t>)
            return value;
        else if constexpr (std::floating_point<T>)
            return double(value);
        else if constexpr (std::convertible_to<const T&, std::string_view>)
            return text<std::string_view>(value, "(null)");
        else if constexpr (std::convertible_to<const T&, std::u16string_view>)
            return text<std::u16string_view>(value, u"(null)");
        else
            return integer(value, sizeof(T) == sizeof(int64_t));
    }
    template <class View, class T>
    static View text(const T& value, View null) {
        if constexpr (std::is_pointer_v<T>)
            return value ? value : null;
        else
            return value;
    }
    static Integer integer(int64_t value, bool is64Bit) { return {value, is64Bit}; }

    Value m_value;
};

// The arguments of one text, taken one after the other.
class Arguments {
public:
    Arguments(std::span<const Argument> all) : m_left(all) {}

    // Null when none is left or the next, which is then used up, has another type.
    template <class T>
    const T* take() {
        if (m_left.empty())
            return nullptr;
        const Argument& next = m_left.front();
        m_left = m_left.subspan(1);
        return next.as<T>();
    }

private:
    std::span<const Argument> m_left;
};

}  // namespace nls
