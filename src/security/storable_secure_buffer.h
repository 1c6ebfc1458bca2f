#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "security/secure_buffer.h"
#include "security/wiped.h"

namespace security {

// A secret that can be stored as a text. Its level says who can read that text again:
//
//     'n'   everybody, it is the secret itself
//     '\0'  everybody, but not at a glance
//     'p'   this process only
//     's'   every process of this machine, so the file must be its owner's alone
//     'u'   the current user
//
// In memory it is encrypted like any other (secure_buffer.h). Every reading decrypts anew: take one
// clear copy for each use. Threads may share one that nobody changes.
//
// T is char or unsigned char, and part of the text: the one kind doesn't read the other's.
template <class T>
class BasicSecureBuffer {
public:
    explicit BasicSecureBuffer(char level) : m_level(level) {}  // empty
    // Copies the bytes; the caller wipes his own.
    BasicSecureBuffer(const void* source, size_t length, char level);

    // Copies that others hold stay as they are.
    void append(const void* source, size_t length);

    LockedVector<T> data() const;

    size_t size() const { return m_secret.size(); }
    bool empty() const { return size() == 0; }
    char protectionLevel() const { return m_level; }

    // The text for a settings value. It holds any bytes, NUL too. Throws std::system_error when the
    // secret can't be encrypted.
    std::string exportText() const;
    // An empty text gives an empty buffer of the default level. Throws std::system_error when the
    // text can't be decrypted (BadData: damaged, or another machine's or user's), and other
    // exceptions for one that is none.
    static BasicSecureBuffer importText(std::string_view text, char defaultLevel = 'p');

private:
    ::SecureBuffer m_secret;  // copies share it
    char m_level;
};

using SecureBuffer = BasicSecureBuffer<char>;

}  // namespace security
