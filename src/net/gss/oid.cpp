#include "net/gss/oid.h"

#include <stdexcept>

#include "text/strings.h"

namespace GSS {

OID::OID(std::string_view dotted) {
    if (dotted.empty())
        return;
    for (const std::string& arc : splitAny(dotted, "."))
        m_arcs.push_back(stringToNumber<uint32_t>(arc));
}

OID OID::fromDer(std::string_view octets) {
    OID id;
    if (octets.empty())
        return id;
    id.m_arcs = {uint8_t(octets[0]) / 40u, uint8_t(octets[0]) % 40u};
    uint32_t arc = 0;
    for (const char octet : octets.substr(1)) {
        arc = arc << 7 | (octet & 0x7F);
        if (octet & 0x80)
            continue;
        id.m_arcs.push_back(arc);
        arc = 0;
    }
    if (octets.size() > 1 && octets.back() & 0x80)
        throw std::runtime_error("GSS::OID -- incomplete object identifier");
    return id;
}

std::string OID::text() const {
    std::string text;
    for (const uint32_t arc : m_arcs)
        text += (text.empty() ? "" : ".") + std::to_string(arc);
    return text;
}

std::string OID::der() const {
    if (m_arcs.size() < 2)
        return {};
    std::string octets(1, char(40 * m_arcs[0] + m_arcs[1]));
    for (size_t i = 2; i < m_arcs.size(); ++i) {
        for (int shift = 28; shift > 0; shift -= 7) {
            if (m_arcs[i] >> shift)
                octets += char(0x80 | m_arcs[i] >> shift);
        }
        octets += char(m_arcs[i] & 0x7F);
    }
    return octets;
}

bool isMechanism(const OID& id) {
    return id == mechSPNEGO() || id == mechNTLM() || id == mechKerberos() ||
           id == mechKerberosMicrosoft();
}

}  // namespace GSS
