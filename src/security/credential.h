#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>

#include "security/secure_buffer.h"
#include "security/wiped.h"

class WinntCredential;

// Something to log on with. An empty pointer stands for no credential.
//
// A credential doesn't change once it is made, so threads may share it. Between processes and from
// the appliance it travels in its binary form: the type as a 32-bit number, then the fields of its
// class, all little-endian.
class ICredential {
public:
    virtual ~ICredential() = default;

    virtual int32_t getType() const = 0;
    virtual std::string PrintableName() const = 0;  // never holds a secret
    virtual bool isValid() const { return true; }

    // The empty buffer when a field can't be written.
    static SecureBuffer Serialize(const std::shared_ptr<ICredential>& credential);
    // Nothing for an unknown type and for a damaged form. Zeroes the secrets in the buffer.
    static std::shared_ptr<ICredential> Deserialize(const SecureBuffer& buffer);
    // The same as a logon credential, see toWinntCredential().
    static std::shared_ptr<WinntCredential> SecureBufferTo(const SecureBuffer& buffer);

    // The fields alone. Reading takes them off the bytes. False: damaged, or not to be written.
    virtual bool deserialize(std::span<char>& bytes) = 0;
    virtual bool serialize(security::WipedVector<char>& bytes) const = 0;
};
