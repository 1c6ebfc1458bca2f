#include "socket/http_request.h"

#include <stdexcept>

#include "log/log.h"
#include "socket/http_text.h"
#include "socket/socket_watch.h"
#include "text/strings.h"

namespace {

[[noreturn]] void failHeader(const char* problem, const std::string& text) {
    LOG(SOCK_HTTP, DBG1) << problem << text;
    throw std::runtime_error(problem + text);
}

}  // namespace

CHTTPRequest::CHTTPRequest(const std::string& host, RequestType type, const std::string& uri)
    : m_type(type), m_uri(uri) {
    if (host.empty())
        throw std::runtime_error("CHTTPRequest::CHTTPRequest -- hostname not set");
    if (uri.empty())
        throw std::runtime_error("CHTTPRequest::CHTTPRequest -- URI not set");
    setHeader("host", host);
}

void CHTTPRequest::setHeader(const std::string& name, const std::string& value) {
    if (value.empty())
        m_headers.erase(toLower(name));
    else
        m_headers[toLower(name)] = {name, value};
}

std::string CHTTPRequest::getHeader(const std::string& name) const {
    const auto header = m_headers.find(toLower(name));
    return header == m_headers.end() ? std::string() : header->second.value;
}

bool CHTTPRequest::hasHeader(const std::string& name) const {
    return m_headers.contains(toLower(name));
}

void CHTTPRequest::setParameter(const std::string& key, const std::string& value) {
    if (key.empty())
        throw std::runtime_error("CHTTPRequest::setParameter -- key cannot be empty");
    m_parameters[key] = value;
}

void CHTTPRequest::setParameters(const std::map<std::string, std::string>& parameters) {
    m_parameters.insert(parameters.begin(), parameters.end());
}

std::string CHTTPRequest::verb() const {
    return method("verb").verb;
}

const CHTTPRequest::Method& CHTTPRequest::method(const char* caller) const {
    static constexpr Method methods[] = {
        {"CONNECT", "HTTP/1.1"}, {"GET", "HTTP/1.0"},  {"HEAD", "HTTP/1.0"}, {"POST", "HTTP/1.0"},
        {"GET", "HTTP/1.1"},     {"HEAD", "HTTP/1.1"}, {"POST", "HTTP/1.1"},
    };
    if (m_type < Connect || m_type > Post11)
        throw std::runtime_error(
            std::string("CHTTPRequest::") + caller +
            " -- internal error -- unimplemented method: " + std::to_string(m_type));
    return methods[m_type];
}

std::string CHTTPRequest::requestTarget() const {
    std::string target = m_uri;
    char separator = m_uri.find('?') == m_uri.npos ? '?' : '&';
    for (const auto& [key, value] : m_parameters) {
        target += separator + urlEncode(key) + "=" + urlEncode(value);
        separator = '&';
    }
    return target;
}

CHTTPResponse CHTTPRequest::exchange(CTCPSocket& socket, const host::Wait& wait,
                                     size_t largestBody) {
    const SocketWatch watch(wait);
    CHTTPResponse response = beginResponse(socket, wait);
    response.readBody(largestBody);
    return response;
}

CHTTPResponse CHTTPRequest::beginResponse(CTCPSocket& socket, const host::Wait& wait) {
    TRACE(SOCK_HTTP, DBG2, "CHTTPRequest::beginResponse");
    const SocketWatch watch(wait);
    try {
        writeRequest(socket);
        CHTTPResponse response(socket, wait, verb() != "HEAD");
        if (response.getStatusCode() >= 500)
            socket.tryPeerLast();
        return response;
    } catch (...) {
        socket.tryPeerLast();
        throw;
    }
}

void CHTTPRequest::writeRequest(CTCPSocket& socket) {
    TRACE(SOCK_HTTP, DBG2, "CHTTPRequest::writeRequest");
    const auto [verb, protocol] = method("writeRequest");
    const std::string target = requestTarget();
    LOG(SOCK_HTTP, DBG1) << "writing request: " << verb << " " << loggableTarget(target) << " "
                         << protocol;
    if (m_type >= Get11)
        m_headers.try_emplace("connection", Header{"connection", "close"});

    // All in one piece, or the system would wait for an answer to the first before it sends the
    // second.
    std::string text = std::string(verb) + " " + target + " " + protocol + "\r\n";
    LOG(SOCK_HTTP, DBG1) << "writing headers";
    for (const auto& [key, header] : m_headers) {
        if (!isTokenText(header.name))
            failHeader("Invalid header name: ", header.name);
        if (!isPrintableText(header.value))
            failHeader("Invalid header value: ", std::string(loggableValue(key, header.value)));
        LOG(SOCK_HTTP, DBG2) << "writing header: " << header.name << ": "
                             << loggableValue(key, header.value);
        text += header.name + ": " + header.value + "\r\n";
    }
    if (!m_body.empty())
        text += "Content-Length: " + std::to_string(m_body.size()) + "\r\n";
    LOG(SOCK_HTTP, DBG2) << "writing end of header marker";
    // A server may refuse a request before it has all of it. Then the answer tells, or its absence.
    int error;
    const int count = socket.writeString(text + "\r\n" + m_body, error);
    LOG(SOCK_STRM, DBG3) << count << " bytes written";
}
