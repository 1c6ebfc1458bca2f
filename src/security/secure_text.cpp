#include "security/secure_text.h"

#include <utf8.h>

#include <iterator>
#include <string_view>

#include "text/escaped_text.h"
#include "text/strings.h"

using security::WipedVector;

SecureBuffer secureUtf8ToWide(char* text, size_t length) {
    WipedVector<char16_t> wide;
    wide.reserve(length + 1);
    try {
        utf8::utf8to16(text, text + length, std::back_inserter(wide));
        if (!wide.empty() && wide.back() != 0)
            wide.push_back(0);
    } catch (const utf8::exception&) {
        wide.clear();
    }
    host::wipe(text, length);
    return SecureBuffer::fromBytes(wide.data(), wide.size() * sizeof(char16_t));
}

WipedVector<char> secureWideToUtf8(const SecureBuffer& text) {
    WipedVector<char> narrow;
    const SecureBuffer::ClearTextScope clear(text);
    if (clear.bytes().empty())
        return narrow;
    const std::u16string_view wide = clear.wideText();
    narrow.reserve(wide.size() * 3 + 1);
    utf8::utf16to8(wide.begin(), wide.end(), std::back_inserter(narrow));
    narrow.push_back('\0');
    return narrow;
}

std::map<int, SecureBuffer> escapedSecureBufferToIdMap(const SecureBuffer& text) {
    std::map<int, SecureBuffer> map;
    const SecureBuffer::ClearTextScope clear(text);
    std::string_view rest = clear.bytes();
    while (!rest.empty()) {
        WipedVector<char> key, value;
        if (readEscapedItem(rest, '=', key) != ItemEnd::Separator ||
            readEscapedItem(rest, ';', value) == ItemEnd::LoneBackslash)
            break;
        map.try_emplace(stringToInt({key.data(), key.size()}),
                        SecureBuffer::fromBytes(value.data(), value.size()));
    }
    return map;
}
