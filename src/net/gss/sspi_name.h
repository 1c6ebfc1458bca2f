#pragma once

#include <cstdint>
#include <string>

#include "net/gss/oid.h"

namespace GSS {

// A user, or a service on a host: "HTTP/proxy.example". Empty: whoever runs this process.
class SSPIName {
public:
    SSPIName() = default;

    // Keeps the text as it is. Throws SSPIException for a type that isn't one of names.
    SSPIName(std::string text, const OID& type);

    // "ldap/dc1.corp:3268/corp". An empty instance is the service itself.
    SSPIName(const std::string& serviceClass, const std::string& service,
             const std::string& instance, uint16_t port);

    const std::string& getText() const { return m_text; }

private:
    std::string m_text;
};

}  // namespace GSS
