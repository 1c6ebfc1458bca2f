#pragma once

#include <string>
#include <string_view>

#include "host/trust/publisher_signature.h"

// Somebody whose programs are accepted.
class SignedCodePublisher {
public:
    // Attributes of his certificate's subject as DNParser reads them. All of them must be there,
    // letter by letter; the certificate may have more. An empty or malformed text is nobody.
    explicit SignedCodePublisher(std::string subject) : m_subject(std::move(subject)) {}

    bool IsThisSigner(const std::string& certificate) const;  // DER

private:
    std::string m_subject;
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
