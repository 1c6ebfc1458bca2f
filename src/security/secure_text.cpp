/*
 * Converts secrets between UTF-8 and UTF-16 and splits a list of them, with the clear text held in
 * wiped vectors or a ClearTextScope on the way. wipedWide and wipedUtf8 do the conversion itself;
 * the two secure functions add the final NUL and the step into or out of a SecureBuffer. The map
 * reader works on bytes and leaves them unconverted.
 */
#include "security/secure_text.h"

#include <utf8.h>

#include <iterator>

#include "text/escaped_text.h"
#include "text/strings.h"

using security::WipedVector;

WipedVector<char16_t> wipedWide(std::string_view text) {
    WipedVector<char16_t> wide;
    // A text has no more UTF-16 units than UTF-8 bytes; the extra one is for a NUL. With enough
    // room from the start, no push moves the secret.
    wide.reserve(text.size() + 1);
    utf8::utf8to16(text.begin(), text.end(), std::back_inserter(wide));
    return wide;
}

WipedVector<char> wipedUtf8(std::u16string_view text) {
    WipedVector<char> narrow;
    // A unit gives at most 3 bytes, and a surrogate pair 4 for its two.
    narrow.reserve(text.size() * 3 + 1);
    utf8::utf16to8(text.begin(), text.end(), std::back_inserter(narrow));
    return narrow;
}

SecureBuffer secureUtf8ToWide(char* text, size_t length) {
    WipedVector<char16_t> wide;
    try {
        wide = wipedWide({text, length});
        if (!wide.empty() && wide.back() != 0)
            wide.push_back(0);
    } catch (const utf8::exception&) {
    }
    // Also reached after an invalid text, when wide is still empty.
    host::wipe(text, length);
    return SecureBuffer::fromBytes(wide.data(), wide.size() * sizeof(char16_t));
}

WipedVector<char> secureWideToUtf8(const SecureBuffer& text) {
    const SecureBuffer::ClearTextScope clear(text);
    WipedVector<char> narrow = wipedUtf8(clear.wideText());
    if (!clear.bytes().empty())
        narrow.push_back('\0');
    return narrow;
}

std::map<int, SecureBuffer> escapedSecureBufferToIdMap(const SecureBuffer& text) {
    std::map<int, SecureBuffer> map;
    const SecureBuffer::ClearTextScope clear(text);
    std::string_view rest = clear.bytes();
    while (!rest.empty()) {
        WipedVector<char> key, value;
        // A bad item ends the reading, and the items before it stay in the map.
        if (readEscapedItem(rest, '=', key) != ItemEnd::Separator ||
            readEscapedItem(rest, ';', value) == ItemEnd::LoneBackslash)
            break;
        // For a repeated key the new buffer is made and dropped, which still zeroes value.
        map.try_emplace(stringToInt({key.data(), key.size()}),
                        SecureBuffer::fromBytes(value.data(), value.size()));
    }
    return map;
}
