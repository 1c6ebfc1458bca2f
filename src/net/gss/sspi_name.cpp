/*
 * Builds the text of a name, either from a finished text with a checked type or from the parts of
 * a service name.
 */
#include "net/gss/sspi_name.h"

#include "log/log.h"
#include "net/gss/sspi_exception.h"

namespace GSS {

SSPIName::SSPIName(std::string text, const OID& type) : m_text(std::move(text)) {
    TRACE(UTIL_GSSAPI, DBG2, "GSS::SSPIName::SSPIName");
    for (const OID& known : {nameTypeHostBasedService(), nameTypeHostBasedServiceX(),
                             nameTypeUserName(), nameTypeKerberosPrincipal()}) {
        if (type == known)
            return;
    }
    // Only the type is checked; the text itself isn't looked at.
    throw SSPIException(BadNameType, "SSPIName");
}

SSPIName::SSPIName(const std::string& serviceClass, const std::string& service,
                   const std::string& instance, uint16_t port) {
    TRACE(UTIL_GSSAPI, DBG2, "GSS::SSPIName::SSPIName");
    if (serviceClass.empty() || service.empty())
        throw SSPIException(BadName,
                            "SSPIName DsMakeSpn " + host::errorText(host::Error::BadParameter),
                            host::Error::BadParameter);
    // For ("HTTP", "proxy", "", 0) host is the service itself, so the last step adds nothing and
    // "HTTP/proxy" remains.
    const std::string& host = instance.empty() ? service : instance;
    m_text = serviceClass + '/' + host;
    // Port 0 means none.
    if (port != 0)
        m_text += ':' + std::to_string(port);
    if (service != host)
        m_text += '/' + service;
}

}  // namespace GSS
