#pragma once

#include <functional>
#include <stdexcept>
#include <tuple>
#include <type_traits>

#include "dato/ar/archive_text.h"

// The arguments of remote calls travel as one archive with the values in their order.
namespace dato::rp::detail {

// Whether the texts of a call with this result and these arguments may hold secrets.
template <class... Types>
inline constexpr bool haveSecrets = (ar::isSecret<std::decay_t<Types>> || ...);

// What a handler throws that is for one of many objects, see Server::currentObjectId(): none has
// that id, or the call names none.
struct NoSuchObject {};
struct MissingObjectId {};

class IncorrectArguments : public std::runtime_error {
    using std::runtime_error::runtime_error;
};

template <class T>
T read(ar::Unarchiver& in) {
    if (in.rest().empty())
        throw IncorrectArguments("too few arguments");
    T value;
    in >> value;
    return value;
}

// Calls the function with the values of the archive. It may hold more than the function takes.
template <class R, class... Parameters>
R callWith(const std::function<R(Parameters...)>& function, ar::Unarchiver& in) {
    // In braces the values are read in their order.
    std::tuple<std::decay_t<Parameters>...> values{read<std::decay_t<Parameters>>(in)...};
    return std::apply(function, std::move(values));
}

}  // namespace dato::rp::detail
