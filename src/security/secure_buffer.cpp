/*
 * Keeps a secret encrypted in memory and makes it clear for the time of a read or write.
 * SecureBuffer objects are handles: copies share one SecureBufferImpl, and the methods lock its
 * mutex, which is recursive so that they can call one another. A ClearTextScope holds that lock
 * for its whole life, decrypts on opening and goes back to the earlier level on closing. Callers
 * use the pointers from data() and at() inside such a scope, since the lock those methods take
 * ends when they return.
 */
#include "security/secure_buffer.h"

#include <algorithm>
#include <exception>
#include <span>
#include <stdexcept>

#include "log/log.h"
#include "security/wiped.h"

namespace {

// A multiple of 16, so rounding a permitted length up to whole blocks stays within 32 bits.
constexpr size_t maximumLength = 0xFFFFFFF0;

host::Within reachOf(int32_t level) {
    return level == 2   ? host::Within::Session
           : level == 3 ? host::Within::Machine
                        : host::Within::Process;
}

}  // namespace

// Its user holds the mutex.
class SecureBufferImpl {
public:
    std::recursive_mutex& mutex() { return m_mutex; }
    size_t size() const { return m_size; }
    int32_t level() const { return m_level; }

    unsigned char* data() { return m_level == 0 && !m_block.empty() ? m_block.data() : nullptr; }

    void resize(size_t length) {
        TRACE(UTIL_SECURITY_CRED, DBG3, "SecureBufferImpl::Resize");
        if (length > maximumLength)
            throw std::out_of_range("Buffer too large");
        // 17 bytes need a block of 32, and 0 need none. It is allocated before anything is
        // decrypted, so a failure here leaves the buffer as it was.
        Block block((length + 15) / 16 * 16);  // what protection takes
        const int32_t level = m_level;
        const int32_t lastLevel = m_lastLevel;
        if (!unprotect())
            throw std::runtime_error("Unable to unprotect the buffer");
        // Copies no more than the new length, so bytes cut off by shrinking come back as zeros
        // when the buffer grows again.
        std::copy_n(m_block.begin(), std::min(length, m_size), block.begin());
        m_block.swap(block);
        m_size = length;
        protect(level);
        // An empty block can't be protected, so its level is kept here: at level 3, resize(0) and
        // resize(10) leave the buffer clear, and protect() then takes it back to 3.
        m_lastLevel = length == 0 ? level : lastLevel;
    }

    void clear() {
        Block().swap(m_block);
        m_size = 0;
        m_level = m_lastLevel = 0;
    }

    // A change of level goes through clear bytes: from 1 to 3 it decrypts for the process and
    // encrypts for the machine. Level 0 decrypts and returns false.
    bool protect(int32_t level) {
        TRACE(UTIL_SECURITY_CRED, DBG3, "SecureBufferImpl::Protect");
        if (level != 0 && level == m_level)
            return true;
        if (!unprotect() || level == 0 || m_block.empty())
            return false;
        if (host::protectMemory(std::as_writable_bytes(std::span(m_block)), reachOf(level)) != 0)
            return false;
        m_level = level;
        return true;
    }

    bool protect() { return m_level != 0 || protect(m_lastLevel != 0 ? m_lastLevel : 1); }

    bool unprotect() {
        TRACE(UTIL_SECURITY_CRED, DBG3, "SecureBufferImpl::Unprotect");
        if (m_level == 0)
            return true;
        m_lastLevel = m_level;
        // Until this succeeds the level stays as it is, so data() goes on returning null and
        // encrypted bytes aren't taken for clear ones.
        if (host::unprotectMemory(std::as_writable_bytes(std::span(m_block)), reachOf(m_level)))
            return false;
        m_level = 0;
        return true;
    }

private:
    using Block = security::LockedVector<unsigned char>;

    std::recursive_mutex m_mutex;
    Block m_block;  // m_size rounded up; as a whole encrypted unless the level is 0
    size_t m_size = 0;
    int32_t m_level = 0;
    int32_t m_lastLevel = 0;  // 0: never protected
};

SecureBuffer::SecureBuffer() : m_impl(std::make_shared<SecureBufferImpl>()) {}

SecureBuffer SecureBuffer::fromString(std::string& text) {
    return fromBytes(text.data(), text.size() + 1);
}

SecureBuffer SecureBuffer::fromBytes(void* source, size_t length) {
    SecureBuffer buffer;
    buffer.resize(length);
    if (source && length > 0) {
        std::copy_n(static_cast<unsigned char*>(source), length, buffer.data());
        buffer.protect();
        host::wipe(source, length);
    }
    return buffer;
}

size_t SecureBuffer::size() const {
    const std::lock_guard lock(m_impl->mutex());
    return m_impl->size();
}

unsigned char* SecureBuffer::data() const {
    const std::lock_guard lock(m_impl->mutex());
    return m_impl->data();
}

unsigned char* SecureBuffer::at(size_t offset) const {
    const std::lock_guard lock(m_impl->mutex());
    if (!data() || offset > size())
        throw std::out_of_range("Invalid offset");
    return data() + offset;
}

void SecureBuffer::resize(size_t length) {
    const std::lock_guard lock(m_impl->mutex());
    m_impl->resize(length);
}

void SecureBuffer::append(const void* source, size_t length) {
    const std::lock_guard lock(m_impl->mutex());
    const size_t end = size();
    // Subtracting avoids a sum that wraps: 8 + SIZE_MAX would be 7 and pass.
    if (length > maximumLength - end)
        throw std::out_of_range("Buffer too large");
    // This replaces the block, so source must not point into this buffer.
    resize(end + length);
    const ClearTextScope clear(*this);
    std::copy_n(static_cast<const unsigned char*>(source), length, data() + end);
}

void SecureBuffer::clear() {
    const std::lock_guard lock(m_impl->mutex());
    m_impl->clear();
}

bool SecureBuffer::protect(int32_t level) const {
    const std::lock_guard lock(m_impl->mutex());
    return m_impl->protect(level);
}

bool SecureBuffer::protect() const {
    const std::lock_guard lock(m_impl->mutex());
    return m_impl->protect();
}

bool SecureBuffer::unprotect() const {
    const std::lock_guard lock(m_impl->mutex());
    return m_impl->unprotect();
}

int32_t SecureBuffer::protectionLevel() const {
    const std::lock_guard lock(m_impl->mutex());
    return m_impl->level();
}

// Members are set in the order of their declaration: the lock comes before the level is read, so
// no other thread changes it in between. If decryption fails, the lock is released with the
// members.
SecureBuffer::ClearTextScope::ClearTextScope(const SecureBuffer& buffer)
    : m_buffer(buffer), m_lock(buffer.m_impl->mutex()), m_level(buffer.protectionLevel()) {
    if (!buffer.unprotect())
        throw std::runtime_error("Unable to unprotect the buffer");
}

SecureBuffer::ClearTextScope::~ClearTextScope() {
    try {
        // The lock is still held here. An inner scope found level 0, and protect(0) leaves the
        // bytes clear for the outer one.
        m_buffer.protect(m_level);
    } catch (const std::exception&) {
        // The machine's key can't be read any more, so the buffer stays clear.
    }
}

std::string_view SecureBuffer::ClearTextScope::bytes() const {
    return {reinterpret_cast<const char*>(m_buffer.data()), m_buffer.size()};
}

// Six bytes holding "ab" and a NUL are three units, of which two remain. Just one NUL is taken
// off.
std::u16string_view SecureBuffer::ClearTextScope::wideText() const {
    std::u16string_view text(reinterpret_cast<const char16_t*>(m_buffer.data()),
                             m_buffer.size() / 2);
    if (text.ends_with(u'\0'))
        text.remove_suffix(1);
    return text;
}
