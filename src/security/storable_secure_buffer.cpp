/*
 * Keeps a secret encrypted for this process and converts it to and from a text protected as its
 * level says. The level matters just for that text: in memory a ::SecureBuffer holds the bytes in
 * the same way for all levels. exportText() makes them clear and encrypts them anew, while
 * importText() checks the header, decrypts at once and builds a new buffer. Damage to the sizes or
 * the encryption therefore shows on import and not at a later read.
 */
#include "security/storable_secure_buffer.h"

#include <array>
#include <boost/endian/conversion.hpp>
#include <cstdint>
#include <span>
#include <stdexcept>
#include <type_traits>

#include "host/data_protection.h"
#include "platform/error_category.h"

namespace security {

namespace {

void throwOnError(host::ErrorCode code, const char* text) {
    if (code)
        throw std::system_error(misc::win32::makeWin32ErrorCode(code), text);
}

// Hides a text from a casual look at a file. Its own inverse. Stored texts depend on the numbers.
LockedVector<char> obfuscated(std::string_view text) {
    constexpr std::array<unsigned char, 7> pattern = {0xA7, 0x3C, 0xE1, 0x58, 0x92, 0x0D, 0xC6};
    LockedVector<char> bytes(text.begin(), text.end());
    // The mask depends on the position alone, so importText() can call this same function on the
    // stored bytes.
    for (size_t i = 0; i < bytes.size(); ++i)
        bytes[i] ^= static_cast<char>(pattern[i % pattern.size()] + i * 29);
    return bytes;
}

std::string encrypted(std::string_view clear, char level) {
    if (clear.empty())
        return {};
    // What isn't 'p' or 's' is encrypted for the user; exportText() has called requireStorable()
    // before, so that is 'u'.
    if (level != 'p') {
        auto blob =
            host::protectData(clear, level == 's' ? host::KeyOf::Machine : host::KeyOf::User);
        throwOnError(blob.code(), "error encrypting data");
        return *std::move(blob);
    }
    LockedVector<char> block(clear.begin(), clear.end());
    // 17 bytes become 32, filled up with zeros. The record carries the clear size, by which
    // importText() cuts them off.
    block.resize((clear.size() + 15) / 16 * 16);
    throwOnError(
        host::protectMemory(std::as_writable_bytes(std::span(block)), host::Within::Process),
        "error encrypting data");
    return {block.begin(), block.end()};
}

// For this process it may be longer than the clear text.
LockedVector<char> decrypted(std::string_view stored, char level) {
    if (stored.empty())
        return {};
    if (level != 'p') {
        auto clear = host::unprotectData(stored);
        throwOnError(clear.code(), "error decrypting data");
        LockedVector<char> bytes(clear->begin(), clear->end());
        // bytes has its own copy in locked memory now, so the one from unprotectData is zeroed.
        host::wipe(clear->data(), clear->size());
        return bytes;
    }
    LockedVector<char> bytes(stored.begin(), stored.end());
    throwOnError(
        host::unprotectMemory(std::as_writable_bytes(std::span(bytes)), host::Within::Process),
        "error decrypting data");
    return bytes;
}

// The text of an encrypted buffer is its level and a record: the magic, the version, a letter for
// the type of the elements, the level again, the size of the clear bytes, that of the encrypted
// ones, and these. Numbers are big-endian.
constexpr std::string_view magic = "3ciW7=?2";
constexpr std::string_view version = "10";

// From 'a' on.
constexpr std::array elementTypes = {
    "bool",
    "char",
    "char16_t",
    "char32_t",
    "wchar_t",
    "signed char",
    "short int",
    "int",
    "long int",
    "long long int",
    "unsigned char",
    "unsigned short int",
    "unsigned int",
    "unsigned long int",
    "unsigned long long int",
};

// Fits the two types instantiated at the end: 'k' is entry 10 of the table, "unsigned char".
template <class T>
constexpr char elementType = std::is_same_v<T, char> ? 'b' : 'k';

void requireElementType(char expected, char type) {
    // A letter before 'a' wraps round to a huge number, so one comparison catches both ends: 'A'
    // is 65 - 97. The table reaches 'o', its entry 14.
    const size_t number = static_cast<unsigned char>(type) - 'a';
    if (number >= elementTypes.size())
        throw std::invalid_argument("unknown input buffer type");
    if (type != expected)
        throw std::logic_error("class type is not the same as serialized buffer type " +
                               std::string(elementTypes[number]));
}

// where tells the two callers apart in the message: "a" is the export, "b" the import. The level
// is shown as a number, 120 for 'x'.
void requireStorable(char level, const char* where) {
    if (level != 'p' && level != 's' && level != 'u')
        throw std::invalid_argument("invalid protection level (" + std::string(where) + ") -- " +
                                    std::to_string(static_cast<unsigned char>(level)));
}

void appendNumber(std::string& record, size_t number) {
    unsigned char bytes[4];
    // The same bytes on every machine: 300 is stored as 00 00 01 2C.
    boost::endian::store_big_u32(bytes, static_cast<uint32_t>(number));
    record.append(reinterpret_cast<const char*>(bytes), sizeof bytes);
}

[[noreturn]] void throwDamaged() {
    throw std::runtime_error("error reading input as secure key");
}

// The parts of the record are read through this, so a text that ends too early throws and isn't
// read past its end.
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

template <class T>
BasicSecureBuffer<T>::BasicSecureBuffer(const void* source, size_t length, char level)
    : m_level(level) {
    m_secret.append(source, length);
    // Appending to a new buffer leaves it clear, so it has to be protected here. It gets level 1,
    // this process, since it had no other.
    m_secret.protect();
}

template <class T>
void BasicSecureBuffer<T>::append(const void* source, size_t length) {
    // Works on a clear copy and builds the new secret completely before the assignment, so an
    // exception on the way leaves the old one. length counts elements.
    auto bytes = data();
    const T* more = static_cast<const T*>(source);
    bytes.insert(bytes.end(), more, more + length);
    *this = BasicSecureBuffer(bytes.data(), bytes.size(), m_level);
}

template <class T>
LockedVector<T> BasicSecureBuffer<T>::data() const {
    const ::SecureBuffer::ClearTextScope clear(m_secret);
    return {clear.bytes().begin(), clear.bytes().end()};
}

template <class T>
std::string BasicSecureBuffer<T>::exportText() const {
    const ::SecureBuffer::ClearTextScope scope(m_secret);
    const std::string_view clear = scope.bytes();
    std::string text(1, m_level);
    if (m_level == 'n')
        return text.append(clear);
    if (m_level == '\0') {
        const auto bytes = obfuscated(clear);
        return text.append(bytes.begin(), bytes.end());
    }
    requireStorable(m_level, "a");
    const std::string stored = encrypted(clear, m_level);
    text.append(magic).append(version) += elementType<T>;
    text += m_level;
    // At level 'p', five bytes give the sizes 5 and 16.
    appendNumber(text, clear.size());
    appendNumber(text, stored.size());
    return text.append(stored);
}

template <class T>
BasicSecureBuffer<T> BasicSecureBuffer<T>::importText(std::string_view text, char defaultLevel) {
    if (text.empty())
        return BasicSecureBuffer(defaultLevel);
    const char level = take(text, 1)[0];
    if (level == 'n')
        return BasicSecureBuffer(text.data(), text.size(), level);
    if (level == '\0') {
        const auto clear = obfuscated(text);
        return BasicSecureBuffer(clear.data(), clear.size(), level);
    }

    if (take(text, magic.size()) != magic)
        throw std::invalid_argument("input not a olvane secure key");
    if (take(text, version.size()) != version)
        throw std::invalid_argument("input key incompatible version");
    // Checked before the level and the sizes, so a text of the other type is refused without
    // decrypting it.
    requireElementType(elementType<T>, take(text, 1)[0]);
    const char repeated = take(text, 1)[0];
    requireStorable(repeated, "b");
    const size_t size = takeNumber(text);
    const std::string_view stored = take(text, takeNumber(text));
    if (repeated != level)
        throwDamaged();
    const auto clear = decrypted(stored, level);
    // Padding is allowed for 'p': 16 decrypted bytes and a size of 5 pass, and the first 5 are
    // kept. For 's' and 'u' a single byte of difference means damage.
    if (size > clear.size() || (size < clear.size() && level != 'p'))
        throwDamaged();
    return BasicSecureBuffer(clear.data(), size, level);
}

// The member templates are defined here and not in the header, so other code can link them for the
// types instantiated here.
template class BasicSecureBuffer<char>;
template class BasicSecureBuffer<unsigned char>;

}  // namespace security
