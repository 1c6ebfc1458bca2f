#include "socket/http_request.h"

#include <stdexcept>

#include "log/log.h"
#include "socket/http_text.h"
#include "text/strings.h"

namespace {

constexpr struct {
    const char *verb, *protocol;
} methods[] = {
    {"CONNECT", "HTTP/1.1"}, {"GET", "HTTP/1.0"},  {"HEAD", "HTTP/1.0"}, {"POST", "HTTP/1.0"},
    {"GET", "HTTP/1.1"},     {"HEAD", "HTTP/1.1"}, {"POST", "HTTP/1.1"},
};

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
    return methods[m_type].verb;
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

void CHTTPRequest::writeRequest(CTCPStream& stream) {
    TRACE(SOCK_HTTP, DBG2, "CHTTPRequest::writeRequest");
    const std::string line = verb() + " " + requestTarget() + " " + methods[m_type].protocol;
    LOG(SOCK_HTTP, DBG1) << "writing request: " << line;
    if (m_type >= Get11)
        m_headers.try_emplace("connection", Header{"connection", "close"});

    // All in one piece, or the system would wait for an answer to the first before it sends the
    // second.
    std::string text = line + "\r\n";
    LOG(SOCK_HTTP, DBG1) << "writing headers";
    for (const auto& [key, header] : m_headers) {
        if (!isTokenText(header.name))
            failHeader("Invalid header name: ", header.name);
        if (!isPrintableText(header.value))
            failHeader("Invalid header value: ", header.value);
        const bool isSecret = key == "authorization";
        LOG(SOCK_HTTP, DBG2) << "writing header: " << header.name << ": "
                             << (isSecret ? "*******" : header.value);
        text += header.name + ": " + header.value + "\r\n";
    }
    if (!m_body.empty())
        text += "Content-Length: " + std::to_string(m_body.size()) + "\r\n";
    LOG(SOCK_HTTP, DBG2) << "writing end of header marker";
    stream.write(text + "\r\n" + m_body);
}

CHTTPResponse CHTTPRequest::beginResponse(CTCPStream stream) {
    TRACE(SOCK_HTTP, DBG2, "CHTTPRequest::beginResponse");
    writeRequest(stream);
    return CHTTPResponse(stream);
}
