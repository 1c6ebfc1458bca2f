#include "agent/remote/credential_archive.h"

#include <string>

dato::ar::Archiver& operator<<(dato::ar::Archiver& out,
                               const std::shared_ptr<ICredential>& credential) {
    if (!credential)
        return out << "";
    const SecureBuffer form = ICredential::Serialize(credential);
    const SecureBuffer::ClearTextScope clear(form);
    return out << clear.bytes();
}

dato::ar::Unarchiver& operator>>(dato::ar::Unarchiver& in,
                                 std::shared_ptr<ICredential>& credential) {
    std::string form;
    form.reserve(in.rest().size());  // growing would leave copies behind
    in >> form;
    credential = ICredential::Deserialize(SecureBuffer::fromBytes(form.data(), form.size()));
    return in;
}
