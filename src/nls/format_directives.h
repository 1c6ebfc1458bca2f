#pragma once

#include <boost/container/small_vector.hpp>
#include <cstddef>
#include <ios>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "nls/format_specifier.h"

// What a directive asks for. The numbers are part of an error text.
enum class DirectiveType {
    LongLong = 1,
    Long = 2,
    Int = 3,
    Short = 4,
    LongDouble = 5,
    Double = 6,
    Char = 9,
    WideChar = 10,
    Text = 11,
    WideText = 12,
    Int32 = 14,
    Int64 = 15,
    Size = 16,
};

struct DirectiveLayout {
    std::ios::fmtflags flags = std::ios::dec;
    int width = 0;
    int precision = 0;
    char fill = ' ';

    bool operator==(const DirectiveLayout&) const = default;
};

// Something behind a "%" that stands for an argument.
struct FormatDirective {
    size_t start = 0;  // behind the "%"
    size_t end = 0;
    size_t argument = 0;  // its number, from 1
    DirectiveType type{};
    DirectiveLayout layout;
    const FormatSpecifier* specifier = nullptr;  // in place of a type
    std::string_view token;                      // that named it

    // What takes its place.
    std::string_view text;
    std::string writtenText;

    void write(std::string value) {
        writtenText = std::move(value);
        text = writtenText;
    }
};

// The directives of a text. Anything else behind a "%" is none, and stays as it is written.
struct FormatDirectives {
    template <class T>
    using Few = boost::container::small_vector<T, 3>;

    FormatDirectives() = default;
    FormatDirectives(std::string_view text, const std::vector<FormatSpecifier>& specifiers);
    FormatDirectives(const FormatDirectives&) = delete;
    FormatDirectives& operator=(const FormatDirectives&) = delete;

    Few<FormatDirective> inText;
    // Null where no directive has that number. Where several have it, the last decides how the
    // argument looks in all of them.
    Few<FormatDirective*> byArgument;
};
