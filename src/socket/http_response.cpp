#include "socket/http_response.h"

#include <array>
#include <charconv>

#include "host/socket_error.h"
#include "log/log.h"
#include "socket/http_text.h"
#include "socket/socket_watch.h"
#include "text/escaped_text.h"
#include "text/strings.h"
#include "text/token.h"

using host::SocketError;

namespace {

constexpr size_t largestHead = 1 << 20, longestLine = 16 << 20;

[[noreturn]] void fail(const std::string& detail) {
    throw std::runtime_error("CHTTPResponse::checkForData -- " + detail);
}

[[noreturn]] void failIncomplete() {
    fail("connection closed before the response was complete");
}

[[noreturn]] void failTooLarge() {
    fail("response too large");
}

void logLine(const std::string& header, std::string_view line) {
    LOG(SOCK_HTTP, DBG3) << "read HTTP response header line: '" << loggableValue(header, line)
                         << "'";
}

}  // namespace

CHTTPResponse::CHTTPResponse(CTCPSocket& socket, const host::Wait& wait, bool hasBody)
    : m_socket(&socket), m_wait(wait) {
    std::string line = readLine(largestHead);
    parseStatusLine(line);
    for (size_t size = line.size(); !(line = readLine(largestHead - size)).empty();) {
        parseHeader(line);
        size = std::min(size + line.size() + 1, largestHead);
    }
    if (m_left == 0)
        failIncomplete();
    if (toLower(getHeader("transfer-encoding")) == "chunked")
        fail("Transfer-Encoding: chunked is NOT supported");

    const bool isEmpty = !hasBody || m_statusCode == 204 || m_statusCode == 304;
    if (isEmpty)
        m_left = 0;
    else if (m_headers.contains("content-length"))
        m_left = stringToInt64(getHeader("content-length"));
    m_awaited = "body";
}

void CHTTPResponse::parseStatusLine(const std::string& line) {
    if (line.empty())
        fail("invalid response status line");
    LOG(SOCK_HTTP, DBG3) << "read HTTP response status line: '" << loggableText(line) << "'";
    std::string_view reason = line;
    const std::string_view version = popToken(reason, ' '), code = popToken(reason, ' ');
    std::from_chars(code.data(), code.data() + code.size(), m_statusCode);
    m_keepsByDefault = version == "HTTP/1.1";
    LOG(SOCK_HTTP, DBG2) << "parsed HTTP response into '" << loggableText(version) << "' '"
                         << m_statusCode << "' '" << loggableText(reason) << "'";
}

void CHTTPResponse::parseHeader(const std::string& line) {
    if (isBlank(line[0]) && !m_lastHeader.empty()) {
        const std::string_view text = trim(line);
        logLine(m_lastHeader, line);
        LOG(SOCK_HTTP, DBG2) << "continuing HTTP header '" << loggableText(m_lastHeader) << "': '"
                             << loggableValue(m_lastHeader, text) << "'";
        m_headers[m_lastHeader].back() += text;
        return;
    }
    std::string_view value = line;
    const std::string_view name = trim(popToken(value, ':'));
    value = trim(value);
    m_lastHeader = toLower(std::string(name));
    logLine(m_lastHeader, line);
    LOG(SOCK_HTTP, DBG2) << "parsed HTTP header into '" << loggableText(name) << "': '"
                         << loggableValue(m_lastHeader, value) << "'";
    m_headers[m_lastHeader].emplace_back(value);
}

std::string CHTTPResponse::getHeader(const std::string& name) const {
    const auto header = m_headers.find(toLower(name));
    return header == m_headers.end() ? std::string() : header->second.back();
}

std::vector<std::string> CHTTPResponse::getHeaders(const std::string& name) const {
    const auto header = m_headers.find(toLower(name));
    return header == m_headers.end() ? std::vector<std::string>() : header->second;
}

bool CHTTPResponse::keepsConnection() const {
    const std::string connection = getHeader("connection");
    return m_headers.contains("content-length") &&
           (m_keepsByDefault ? !equalsIgnoreCase(connection, "close")
                             : equalsIgnoreCase(connection, "keep-alive"));
}

void CHTTPResponse::readBody(size_t largest) {
    TRACE(SOCK_HTTP, DBG2, "CHTTPResponse::readBody");
    const SocketWatch watch(m_wait);
    if (m_left > int64_t(largest))
        failTooLarge();
    const char* const end = m_left < 0 ? "EOF" : "CL";
    std::array<char, 16384> piece;  // as much as TLS has at a time
    while (const int size = receive(piece.data(), piece.size())) {
        if (m_body.size() + size_t(size) > largest)
            failTooLarge();
        m_body.append(piece.data(), size_t(size));
    }
    LOG(SOCK_HTTP, DBG2) << "HTTP response body complete (" << end << "): status " << m_statusCode
                         << ", " << m_body.size() << " bytes";
}

int CHTTPResponse::read(void* piece, int size) {
    TRACE(SOCK_HTTP, DBG3, "CHTTPResponse::read");
    const SocketWatch watch(m_wait);
    const int count = receive(piece, size);
    LOG(SOCK_STRM, DBG3) << "read " << count << " bytes";
    return count;
}

std::string CHTTPResponse::readString() {
    TRACE(SOCK_HTTP, DBG2, "CHTTPResponseBody::readString");
    const SocketWatch watch(m_wait);
    return readLine(longestLine);
}

std::map<std::string, std::string> CHTTPResponse::readMap() {
    const std::string line = readString();
    LOG(SOCK_HTTP, DBG2) << "unpacking " << line.size() << " bytes";
    return escapedTextToMap(line);
}

bool CHTTPResponse::readCheck(const std::string& expected, bool throwOnMismatch) {
    const std::string line = readString();
    if (line != expected && throwOnMismatch)
        throw std::runtime_error(
            "CHTTPResponseBody::readCheck -- HTTP response body does not match -- expected: " +
            expected + " actual: " + std::string(loggableText(line)));
    return line == expected;
}

std::string CHTTPResponse::readLine(size_t longest) {
    std::string line;
    for (char c; receive(&c, 1) > 0 && c != '\n'; line += c) {
        if (line.size() == longest)
            failTooLarge();
    }
    if (line.ends_with('\r'))
        line.pop_back();
    LOG(SOCK_STRM, DBG3) << "read " << line.size() << " bytes";
    return line;
}

int CHTTPResponse::receive(void* piece, int size) {
    if (m_left >= 0)
        size = int(std::min<int64_t>(size, m_left));
    if (size <= 0)
        return 0;
    int error;
    const int count = m_socket->read(CTCPSocket::WaitSome, piece, size, error);
    if (error == SocketError::TimedOut || error == SocketError::Interrupted)
        throw HTTPTimeout(std::string("timeout while waiting for response ") + m_awaited);
    // Many servers end a TLS connection without notice, which is TlsFailed.
    if (error != 0 && error != SocketError::TlsFailed)
        failIncomplete();
    if (count <= 0 && m_left > 0)
        failIncomplete();
    if (count <= 0)
        m_left = 0;
    else if (m_left > 0)
        m_left -= count;
    return std::max(count, 0);
}
