#pragma once

#include <cstddef>
#include <mutex>
#include <string>
#include <string_view>

#include "security/wiped.h"

namespace security {

// Clear bytes for a moment, in locked memory. Nothing follows them: there is no NUL at the end.
using SecureTemp = LockedVector<char>;

// A secret that can be stored. Its level says how the bytes are kept, in memory as in the text:
//
//     'n'   as they are
//     '\0'  obfuscated only
//     'p'   encrypted for this process: no other can read the text
//     's'   encrypted for this machine: every local user can, so the file must be its owner's alone
//     'u'   encrypted for the current user
//
// Any thread may use it. Every reading decrypts anew, so take one clear copy for each use. What
// can't be encrypted or decrypted throws std::system_error.
class SecureBuffer {
public:
    explicit SecureBuffer(char level);  // empty
    // Copies the bytes; the caller wipes his own.
    SecureBuffer(const void* source, size_t length, char level);
    SecureBuffer(const SecureBuffer& other);
    SecureBuffer& operator=(SecureBuffer other);

    SecureTemp data() const;
    void append(const void* source, size_t length);

    size_t size() const;
    bool empty() const { return size() == 0; }
    char protectionLevel() const;

    // The text for a settings value. It holds any bytes, NUL too.
    std::string exportText() const;
    // An empty text gives an empty buffer of the default level. A damaged one throws: here, or when
    // data() finds that the encrypted bytes don't fit.
    static SecureBuffer importText(std::string_view text, char defaultLevel = 'p');

private:
    struct Content {
        char level;
        size_t size = 0;             // of the clear bytes
        WipedVector<char> stored{};  // protected as the level says
    };

    explicit SecureBuffer(Content content) : m_content(std::move(content)) {}
    Content content() const;
    SecureTemp clear() const;  // the caller holds the mutex

    mutable std::mutex m_mutex;
    Content m_content;
};

}  // namespace security
