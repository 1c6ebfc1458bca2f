#pragma once

#include <string>
#include <string_view>

#include "host/error.h"

namespace host {

// A user name that stands for something else: "@@C" and the SHA-1 of a certificate, "@@U" and the
// name of another user, or another capital and what nobody here knows; all in hexadecimal digits.
struct MarshalledName {
    enum Kind { Certificate = 1, User = 2, Other = 3 };

    Kind kind;
    std::string value;  // the 20 bytes of the hash, or the name

    bool operator==(const MarshalledName&) const = default;
};

bool isMarshalled(std::string_view name);
Result<MarshalledName> unmarshal(std::string_view name);  // BadParameter: malformed

// What a certificate says of its owner; empty where it says nothing.
struct PersonalCertificate {
    std::string name;
    std::string issuer;
    std::string principalName;  // "alice@corp.example"
    std::string der;            // the whole certificate
};

inline constexpr std::string_view personalStoreName = "Personal";

// Looks among the *.pem files in the current user's folder `certificates/`. NotFound: it isn't
// there.
Result<PersonalCertificate> personalCertificate(std::string_view hash);

}  // namespace host

namespace host::sspi {

// Whom to log on. All texts are read to their length.
struct Identity {
    std::u16string_view user, domain, password;
};

}  // namespace host::sspi
