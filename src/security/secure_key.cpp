/*
 * Keeps a secret in the form in which it can be stored: its bytes as the level protects them,
 * together with their clear size. data() decrypts a fresh copy, and append() decrypts, extends and
 * encrypts the whole again. exportText() puts the kept bytes behind a header without decrypting,
 * and importText() checks that header but leaves decryption to a later read or append. The mutex
 * isn't recursive, so methods that hold it call clear() and not data().
 */
#include "security/secure_key.h"

#include <algorithm>
#include <array>
#include <boost/endian/conversion.hpp>
#include <cstdint>
#include <span>
#include <stdexcept>
#include <utility>

#include "host/data_protection.h"
#include "platform/error_category.h"

namespace security {

namespace {

void throwOnError(host::ErrorCode code, const char* text) {
    if (code != 0)
        throw std::system_error(misc::win32::makeWin32ErrorCode(code), text);
}

host::KeyOf keyOf(char level) {
    return level == 's' ? host::KeyOf::Machine : host::KeyOf::User;
}

// Hides a text from a casual look at a file. Its own inverse. Stored texts depend on the numbers.
void obfuscate(SecureTemp& bytes) {
    constexpr std::array<unsigned char, 7> pattern = {0xA7, 0x3C, 0xE1, 0x58, 0x92, 0x0D, 0xC6};
    // The pattern starts again at byte 7, but with 7 * 29 = 203 added, so the mask differs from
    // that of byte 0. XOR with the same mask a second time gives the text back.
    for (size_t i = 0; i < bytes.size(); ++i)
        bytes[i] ^= static_cast<char>(pattern[i % pattern.size()] + i * 29);
}

// An empty text stays empty whatever the level. Levels other than '\0', 'p' and 'n' go to
// protectData.
WipedVector<char> protect(SecureTemp bytes, char level) {
    if (bytes.empty())
        return {};
    if (level == '\0') {
        obfuscate(bytes);
    } else if (level == 'p') {
        // Pads with zeros to whole blocks: 5 bytes become 16. The clear size must therefore be
        // kept beside them, as Content does.
        bytes.resize((bytes.size() + 15) / 16 * 16);
        throwOnError(
            host::protectMemory(std::as_writable_bytes(std::span(bytes)), host::Within::Process),
            "error encrypting data");
    } else if (level != 'n') {
        const auto blob = host::protectData({bytes.data(), bytes.size()}, keyOf(level));
        throwOnError(blob.code(), "error encrypting data");
        return {blob->begin(), blob->end()};
    }
    return {bytes.begin(), bytes.end()};
}

// Undoes protect(), but for 'p' returns the padding too; clear() cuts it off.
SecureTemp unprotect(std::span<const char> stored, char level) {
    SecureTemp bytes(stored.begin(), stored.end());
    if (level == '\0') {
        obfuscate(bytes);
    } else if (level == 'p') {
        throwOnError(
            host::unprotectMemory(std::as_writable_bytes(std::span(bytes)), host::Within::Process),
            "error decrypting data");
    } else if (level != 'n') {
        auto clear = host::unprotectData({stored.data(), stored.size()});
        throwOnError(clear.code(), "error decrypting data");
        bytes.assign(clear->begin(), clear->end());
        // The result of unprotectData is a second clear copy, so it is zeroed once bytes holds the
        // text.
        host::wipe(clear->data(), clear->size());
    }
    return bytes;
}

// The text of an encrypted buffer is its level and a record: the magic, the version, a letter for
// the type of the elements, the level again, the size of the clear bytes, that of the encrypted
// ones, and these. Numbers are big-endian.
constexpr std::string_view magic = "3ciW7=?2";
// 21 bytes precede the encrypted ones: 1 + 8 + 2 + 1 + 1 + 4 + 4. Five clear bytes at level 'p'
// give a text of 21 + 16 = 37.
constexpr std::string_view version = "10";
constexpr char elementType = 'b';  // char

bool isStorable(char level) {
    return level == 'p' || level == 's' || level == 'u';
}

// As a number, because a damaged text may hold an unprintable level. The cast keeps it positive:
// 0xFF gives 255, not -1.
std::string codeOf(char level) {
    return std::to_string(static_cast<unsigned char>(level));
}

void appendNumber(std::string& record, size_t number) {
    unsigned char bytes[4];
    boost::endian::store_big_u32(bytes, static_cast<uint32_t>(number));
    record.append(reinterpret_cast<const char*>(bytes), sizeof bytes);
}

[[noreturn]] void throwDamaged() {
    throw std::runtime_error("error reading input as secure key");
}

// Cuts length bytes from the front and moves record past them. The result points into the caller's
// text, which has to outlive it.
std::string_view take(std::string_view& record, size_t length) {
    if (length > record.size())
        throwDamaged();
    const std::string_view taken = record.substr(0, length);
    record.remove_prefix(length);
    return taken;
}

size_t takeNumber(std::string_view& record) {
    return boost::endian::load_big_u32(
        reinterpret_cast<const unsigned char*>(take(record, 4).data()));
}

}  // namespace

SecureBuffer::SecureBuffer(char level) : m_content{.level = level} {}

SecureBuffer::SecureBuffer(const void* source, size_t length, char level) : SecureBuffer(level) {
    append(source, length);
}

SecureBuffer::SecureBuffer(const SecureBuffer& other) : m_content(other.content()) {}

// The argument is a copy made under the other's mutex, so two locks are not held at once: a = b
// and b = a in two threads can't block each other, and a = a works.
SecureBuffer& SecureBuffer::operator=(SecureBuffer other) {
    const std::lock_guard lock(m_mutex);
    m_content = std::move(other.m_content);
    return *this;
}

SecureBuffer::Content SecureBuffer::content() const {
    const std::lock_guard lock(m_mutex);
    return m_content;
}

SecureTemp SecureBuffer::data() const {
    const std::lock_guard lock(m_mutex);
    return clear();
}

SecureTemp SecureBuffer::clear() const {
    const auto& [level, size, stored] = m_content;
    if (size == 0)
        return {};
    SecureTemp bytes = unprotect(stored, level);
    // Encryption for this process rounds up; otherwise the sizes agree.
    if (size > bytes.size() || (size < bytes.size() && level != 'p'))
        throwDamaged();
    // At level 'p', 16 decrypted bytes come down to the 5 that were put in.
    bytes.resize(size);
    return bytes;
}

void SecureBuffer::append(const void* source, size_t length) {
    const std::lock_guard lock(m_mutex);
    SecureTemp bytes = clear();
    const auto* added = static_cast<const char*>(source);
    bytes.insert(bytes.end(), added, added + length);
    // Taken before the move empties bytes. Should encryption throw, the old content and its size
    // are still in place and match each other.
    const size_t size = bytes.size();
    m_content.stored = protect(std::move(bytes), m_content.level);
    m_content.size = size;
}

size_t SecureBuffer::size() const {
    const std::lock_guard lock(m_mutex);
    return m_content.size;
}

char SecureBuffer::protectionLevel() const {
    const std::lock_guard lock(m_mutex);
    return m_content.level;
}

std::string SecureBuffer::exportText() const {
    const std::lock_guard lock(m_mutex);
    const auto& [level, size, stored] = m_content;
    std::string text(1, level);
    // For 'n' and '\0' no size is written; importText() takes it from the length of the rest.
    if (level != 'n' && level != '\0') {
        if (!isStorable(level))
            throw std::logic_error("invalid protection level (a) -- " + codeOf(level));
        text.append(magic).append(version) += elementType;
        text += level;
        appendNumber(text, size);
        appendNumber(text, stored.size());
    }
    return text.append(stored.begin(), stored.end());
}

SecureBuffer SecureBuffer::importText(std::string_view text, char defaultLevel) {
    if (text.empty())
        return SecureBuffer(defaultLevel);
    const char level = take(text, 1)[0];
    if (level == 'n' || level == '\0')
        return SecureBuffer(Content{level, text.size(), {text.begin(), text.end()}});

    if (take(text, magic.size()) != magic)
        throw std::invalid_argument("input not a olvane secure key");
    if (take(text, version.size()) != version)
        throw std::invalid_argument("input key incompatible version");
    const char type = take(text, 1)[0];
    if (type == 'k')
        throw std::logic_error(
            "class type is not the same as serialized buffer type unsigned char");
    if (type != elementType)
        throw std::invalid_argument("unknown input buffer type");
    const char repeated = take(text, 1)[0];
    if (!isStorable(repeated))
        throw std::invalid_argument("invalid protection level (b) -- " + codeOf(repeated));
    const size_t size = takeNumber(text);
    // The inner call runs first and moves text past the number, so take() cuts the bytes that
    // follow it.
    const std::string_view stored = take(text, takeNumber(text));
    // Rounding up makes 'p' bytes at least as many as the clear ones. For 's' and 'u' the sizes
    // are compared after decryption, in clear().
    if (repeated != level || (level == 'p' && size > stored.size()))
        throwDamaged();
    return SecureBuffer(Content{level, size, {stored.begin(), stored.end()}});
}

}  // namespace security
