#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

class SecureBufferImpl;

// A password or another secret in memory, encrypted while nobody reads it.
//
// Copies share the bytes, and the last one wipes them. Any thread may use them at any time; to read
// or write the bytes, open a ClearTextScope:
//
//     const SecureBuffer::ClearTextScope clear(password);
//     logOn(user, clear.wideText());
//
// To keep a secret in a file there is storable_secure_buffer.h.
class SecureBuffer {
public:
    SecureBuffer();  // empty

    // Both take the bytes over: they are zero in the source afterwards.
    static SecureBuffer fromString(std::string& text);  // with the NUL that ends it
    // Without a source the buffer holds zeros and is clear, to be filled and then protected.
    static SecureBuffer fromBytes(void* source, size_t length);

    size_t size() const;
    unsigned char* data() const;  // null while the buffer is protected
    // From there on, or the end. Throws std::out_of_range for what lies behind it, and while the
    // buffer is protected or empty.
    unsigned char* at(size_t offset) const;

    // Keeps the content and its protection; new bytes are zero.
    void resize(size_t length);
    void append(const void* source, size_t length);
    void clear();

    // Who can make the bytes clear again: 1 this process, 2 the processes of this session, 3 all of
    // this machine. 0 is clear. Without a level it is the last one that the buffer had, at first 1.
    // False: the buffer is clear now.
    bool protect(int32_t level) const;
    bool protect() const;
    bool unprotect() const;
    int32_t protectionLevel() const;

    class ClearTextScope;

private:
    std::shared_ptr<SecureBufferImpl> m_impl;
};

// Makes a buffer clear while it lives, and keeps other threads from it. Scopes may nest. Keep it
// short: whoever else reads the same password waits.
class SecureBuffer::ClearTextScope {
public:
    // Throws std::runtime_error when the bytes can't be made clear.
    explicit ClearTextScope(const SecureBuffer& buffer);
    ~ClearTextScope();
    ClearTextScope(const ClearTextScope&) = delete;
    ClearTextScope& operator=(const ClearTextScope&) = delete;

    std::string_view bytes() const;
    // The bytes as UTF-16, without the NUL that usually ends them.
    std::u16string_view wideText() const;

private:
    SecureBuffer m_buffer;
    std::unique_lock<std::recursive_mutex> m_lock;
    int32_t m_level;
};
