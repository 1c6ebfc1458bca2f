#include "net/gss/oid.h"

#include <cstdint>
#include <stdexcept>
#include <vector>

#include "text/strings.h"

namespace GSS {

OID::OID(std::string_view dotted) {
    std::vector<uint32_t> arcs;
    for (const std::string& arc : splitAny(dotted, "."))
        arcs.push_back(stringToNumber<uint32_t>(arc));
    if (arcs.size() < 2)
        return;
    m_der = char(40 * arcs[0] + arcs[1]);
    for (size_t i = 2; i < arcs.size(); ++i) {
        for (int shift = 28; shift > 0; shift -= 7) {
            if (arcs[i] >> shift)
                m_der += char(0x80 | arcs[i] >> shift);
        }
        m_der += char(arcs[i] & 0x7F);
    }
}

OID OID::fromDer(std::string_view octets) {
    if (octets.size() > 1 && octets.back() & 0x80)
        throw std::runtime_error("GSS::OID -- incomplete object identifier");
    OID id;
    id.m_der = octets;
    return id;
}

std::string OID::text() const {
    if (m_der.empty())
        return {};
    const auto first = uint8_t(m_der[0]);
    std::string text = std::to_string(first / 40) + '.' + std::to_string(first % 40);
    uint32_t arc = 0;
    for (const char octet : m_der.substr(1)) {
        arc = arc << 7 | (octet & 0x7F);
        if (octet & 0x80)
            continue;
        text += '.' + std::to_string(arc);
        arc = 0;
    }
    return text;
}

bool isMechanism(const OID& id) {
    return id == mechSPNEGO() || id == mechNTLM() || id == mechKerberos() ||
           id == mechKerberosMicrosoft();
}

}  // namespace GSS
