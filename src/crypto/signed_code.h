#pragma once

#include <optional>
#include <string>

#include "host/openssl.h"
#include "host/trust/publisher_signature.h"

// Somebody whose programs are accepted.
class SignedCodePublisher {
public:
    // Attributes of his certificate's subject as DNParser reads them. All of them must be there,
    // letter by letter; the certificate may have more. An empty or malformed text is nobody.
    explicit SignedCodePublisher(std::string subject) : m_subject(std::move(subject)) {}
    // Whoever has the key with this SHA-1: 20 bytes, of its binary form (SubjectPublicKeyInfo).
    static SignedCodePublisher withKey(std::string sha1);

    bool IsThisSigner(const std::string& certificate) const;  // DER

private:
    SignedCodePublisher() = default;

    bool verifyKeySHA1Hash(const X509& certificate) const;
    bool verifySubjectDN(const X509& certificate) const;

    std::string m_subject;
    std::optional<std::string> m_keyHash;
};

// Whether a program or installer comes from a publisher that we know. To be trusted isn't enough
// for that: many publishers are.
//
//     const SignedCode code(installer);
//     if (code.HasSignatureFromPublisher(SignedCodePublisher("/O=Org"))) ...
class SignedCode {
public:
    static bool isSupported();  // false: the answers mean nothing

    explicit SignedCode(const std::string& path);
    explicit SignedCode(int file);  // opened, so that the file which is checked can be the one run

    bool isSigned() const;  // also when the signature isn't good
    bool isTrusted() const { return trust() == host::Error::None; }
    host::ErrorCode trust() const { return m_signature.trust; }
    bool HasSignatureFromPublisher(const SignedCodePublisher& publisher) const;

private:
    host::PublisherSignature m_signature;
};
