#pragma once

#include <array>
#include <span>
#include <string>
#include <string_view>

#include "nls/argument.h"

// Every text that a person reads passes through here. It stands in the code in English, which is
// also the key to its translation:
//
//     label->setText(TR("Hello %s", name));
//     throw Failure(EX_TR("Please select between %d and %d options.", 2, 5));
//
// Directives are those of printf, and "%2$s" takes the second argument, for translations that need
// another order. A directive that finds no argument, or one of another kind, writes nothing.
// Names after a number sign, such as #COMPANY and #PRODUCT, stand for the words of the language
// pack. Without a pack the text stays English.

namespace nls::detail {
std::string translate(std::string_view text, std::span<const Argument> arguments);
std::string pack(std::string_view text, std::span<const Argument> arguments);
}  // namespace nls::detail

// The translated text, without white space at its ends.
template <class... Args>
std::string TR(std::string_view text, const Args&... args) {
    return nls::detail::translate(text, std::array<nls::Argument, sizeof...(args)>{args...});
}

// The text and its arguments, packed for a reader in another thread or process, who may have
// another language. Numbers are limited to plain integers ("%d", "%u", "%x"): a directive with a
// length ("%ld") or a point ("%f") can't be unpacked.
template <class... Args>
std::string EX_TR(std::string_view text, const Args&... args) {
    return nls::detail::pack(text, std::array<nls::Argument, sizeof...(args)>{args...});
}

// What EX_TR() or the appliance packed, in the reader's language. Never throws: a damaged text
// gives an empty one.
std::string unpack_ex_tr(std::string_view packed);
