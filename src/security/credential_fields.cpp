#include "security/credential_fields.h"

#include <boost/endian/conversion.hpp>
#include <optional>
#include <stdexcept>

#include "log/log.h"
#include "security/secure_text.h"
#include "text/utf.h"

using security::WipedVector;

namespace {

std::optional<std::span<char>> takeField(std::span<char>& bytes) {
    if (bytes.size() < 4)
        return std::nullopt;
    const size_t count =
        boost::endian::load_little_u32(reinterpret_cast<const unsigned char*>(bytes.data()));
    if (count > bytes.size() - 4)
        return std::nullopt;
    const std::span<char> field = bytes.subspan(4, count);
    bytes = bytes.subspan(4 + count);
    return field;
}

}  // namespace

bool readCredentialString(std::span<char>& bytes, std::string& text) {
    const auto field = takeField(bytes);
    if (field)
        text.assign(field->begin(), field->end());
    return field.has_value();
}

bool readCredentialWideString(std::span<char>& bytes, std::u16string& text) {
    std::string narrow;
    const bool read = readCredentialString(bytes, narrow);
    text = toWide(narrow);
    return read;
}

void writeCredentialString(WipedVector<char>& bytes, std::string_view text) {
    unsigned char count[4];
    boost::endian::store_little_u32(count, static_cast<uint32_t>(text.size()));
    bytes.insert(bytes.end(), count, count + sizeof count);
    bytes.insert(bytes.end(), text.begin(), text.end());
}

bool readSecureField(std::span<char>& bytes, SecureBuffer& secret) {
    try {
        const auto field = takeField(bytes);
        if (!field)
            throw std::runtime_error("invalid end pointer or buffer smaller then encoded size");
        auto wide = wipedWide({field->data(), field->size()});
        host::wipe(field->data(), field->size());
        secret = SecureBuffer::fromBytes(wide.data(), wide.size() * sizeof(char16_t));
        return true;
    } catch (const std::exception& e) {
        LOGF(NONE, ERROR, "Exception caught deserializing secure buffer: %s", e.what());
        return false;
    }
}

bool writeSecureField(WipedVector<char>& bytes, const SecureBuffer& secret) {
    try {
        const SecureBuffer::ClearTextScope clear(secret);
        const auto narrow = wipedUtf8({reinterpret_cast<const char16_t*>(clear.bytes().data()),
                                       clear.bytes().size() / sizeof(char16_t)});
        writeCredentialString(bytes, {narrow.data(), narrow.size()});
        return true;
    } catch (const std::exception& e) {
        LOGF(NONE, ERROR, "Exception caught serializing secure buffer: %s", e.what());
        return false;
    }
}
