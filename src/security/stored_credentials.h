#pragma once

#include <cstdint>
#include <string>

#include "security/username_password_credential.h"

// The kinds of credentials that the agent only keeps and hands on.

class SingleFieldCredential : public ICredential {
public:
    std::string PrintableName() const override { return "****"; }

    bool deserialize(std::span<char>& bytes) override;
    bool serialize(security::WipedVector<char>& bytes) const override;

private:
    SecureBuffer m_secret;
};

class PasswordCredential : public SingleFieldCredential {
public:
    int32_t getType() const override { return 6; }
};

class OpaqueTokenCredential : public SingleFieldCredential {
public:
    int32_t getType() const override { return 9; }
};

// Names a credential that is defined elsewhere.
class PredefinedCredential : public ICredential {
public:
    int32_t getType() const override { return 7; }
    std::string PrintableName() const override { return m_name; }

    bool deserialize(std::span<char>& bytes) override;
    bool serialize(security::WipedVector<char>& bytes) const override;

private:
    std::string m_name;
};

class PrivateKeyCredential : public IDAndSecureFieldCredential {
public:
    // Throws for a number that isn't one.
    bool deserialize(std::span<char>& bytes) override;
    bool serialize(security::WipedVector<char>& bytes) const override;

private:
    SecureBuffer m_secondSecret;
    std::string m_extraText;
    int64_t m_extraNumber = 0;
};

class SSHPrivateKeyCredential : public PrivateKeyCredential {
public:
    int32_t getType() const override { return 8; }
};

class X509ClientAuthCredential : public PrivateKeyCredential {
public:
    int32_t getType() const override { return 10; }
};
