#pragma once

#include <string>
#include <string_view>

#include "dato/ar/values.h"
#include "platform/base64.h"

// Values as the text in which settings and remote calls keep them.
namespace dato::ar {

template <class... Values>
std::string archiveToString(const Values&... values) {
    std::string text;
    Archiver out(text);
    static_cast<void>((out << ... << values));
    return text;
}

// For places where only plain letters pass.
template <class... Values>
std::string archiveToBase64(const Values&... values) {
    return "6" + base64Encode(archiveToString(values...));
}

// Takes either form. Throws UnarchiveError.
template <class T>
T unarchiveFromString(std::string_view text) {
    const std::string archive =
        text.starts_with('6') ? base64Decode(text.substr(1)) : std::string(text);
    Unarchiver in(archive);
    if (isSecret<T>)
        in.hideInput();
    T value;
    in >> value;
    return value;
}

}  // namespace dato::ar
