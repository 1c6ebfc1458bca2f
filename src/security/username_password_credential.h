#pragma once

#include <memory>
#include <string>
#include <utility>

#include "security/credential.h"

// A name that is no secret with something that is. The secret is UTF-16, usually with a NUL at the
// end; copies of its buffer share the bytes.
class IDAndSecureFieldCredential : public ICredential {
public:
    IDAndSecureFieldCredential() = default;
    IDAndSecureFieldCredential(std::u16string id, SecureBuffer secret)
        : m_id(std::move(id)), m_secret(std::move(secret)) {}

    std::string PrintableName() const override;
    SecureBuffer getSecureField() const { return m_secret; }

    bool deserialize(std::span<char>& bytes) override;
    bool serialize(security::WipedVector<char>& bytes) const override;

protected:
    const std::u16string& id() const { return m_id; }

private:
    std::u16string m_id;
    SecureBuffer m_secret;
};

class UsernamePasswordCredential : public IDAndSecureFieldCredential {
public:
    using IDAndSecureFieldCredential::IDAndSecureFieldCredential;

    int32_t getType() const override { return 1; }
    virtual std::u16string getUsername() const { return id(); }
    SecureBuffer getPassword() const { return getSecureField(); }
};

// The same object, or the user that a cloud secret names; nothing for other kinds. A malformed
// cloud secret throws.
std::shared_ptr<UsernamePasswordCredential> toUsernamePasswordCredential(
    const std::shared_ptr<ICredential>& credential);
