#pragma once

#include <string>
#include <string_view>

#include "dato/ar/values.h"
#include "platform/base64.h"

// One value as the text in which settings and remote calls keep it.
namespace dato::ar {

template <class T>
std::string archiveToString(const T& value) {
    std::string text;
    Archiver out(text);
    out << value;
    return text;
}

// Also takes "6" with the archive in Base64 behind it. Throws UnarchiveError.
template <class T>
T unarchiveFromString(std::string_view text) {
    const std::string archive =
        text.starts_with('6') ? base64Decode(text.substr(1)) : std::string(text);
    Unarchiver in(archive);
    T value;
    in >> value;
    return value;
}

}  // namespace dato::ar
