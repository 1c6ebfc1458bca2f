#pragma once

#include <string>
#include <string_view>

namespace GSS {

// An object identifier, which names a mechanism or a kind of name.
class OID {
public:
    OID() = default;
    explicit OID(std::string_view dotted);  // "1.3.6.1.5.5.2"

    // Without tag and length. Throws std::runtime_error when it ends inside a number.
    static OID fromDer(std::string_view octets);

    std::string text() const;
    const std::string& der() const { return m_der; }

    bool operator==(const OID&) const = default;

private:
    std::string m_der;
};

inline OID mechSPNEGO() {
    return OID("1.3.6.1.5.5.2");
}
inline OID mechNTLM() {
    return OID("1.3.6.1.4.1.311.2.2.10");
}
inline OID mechKerberos() {
    return OID("1.2.840.113554.1.2.2");
}
inline OID mechKerberosMicrosoft() {
    return OID("1.2.840.48018.1.2.2");
}
bool isMechanism(const OID& id);  // one of these four

inline OID nameTypeHostBasedService() {
    return OID("1.2.840.113554.1.2.1.4");
}
inline OID nameTypeHostBasedServiceX() {
    return OID("1.3.6.1.5.6.2");
}
inline OID nameTypeUserName() {
    return OID("1.2.840.113554.1.2.1.1");
}
inline OID nameTypeKerberosPrincipal() {
    return OID("1.2.840.113554.1.2.2.1");
}

}  // namespace GSS
