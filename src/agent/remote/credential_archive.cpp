#include "agent/remote/credential_archive.h"

#include <string>

#include "security/storable_secure_buffer.h"

// The pipes between processes keep copies of all that they carry.
constexpr char ofThisMachine = 's';

dato::ar::Archiver& operator<<(dato::ar::Archiver& out,
                               const std::shared_ptr<ICredential>& credential) {
    if (!credential)
        return out << "";
    const SecureBuffer form = ICredential::Serialize(credential);
    const SecureBuffer::ClearTextScope clear(form);
    const std::string_view bytes = clear.bytes();
    return out << security::SecureBuffer(bytes.data(), bytes.size(), ofThisMachine).exportText();
}

dato::ar::Unarchiver& operator>>(dato::ar::Unarchiver& in,
                                 std::shared_ptr<ICredential>& credential) {
    std::string text;
    in >> text;
    credential.reset();
    try {
        auto form = security::SecureBuffer::importText(text).data();
        credential = ICredential::Deserialize(SecureBuffer::fromBytes(form.data(), form.size()));
    } catch (const std::exception& error) {
        throw dato::ar::UnarchiveError(in, error.what());
    }
    return in;
}
