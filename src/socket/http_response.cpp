#include "socket/http_response.h"

#include <array>
#include <charconv>
#include <stdexcept>

#include "host/wait.h"
#include "log/log.h"
#include "socket/http_text.h"
#include "text/escaped_text.h"
#include "text/strings.h"

namespace {

constexpr size_t largestHead = 1 << 20, largestBody = 64 << 20;

[[noreturn]] void fail(const std::string& detail) {
    throw std::runtime_error("CHTTPResponse::checkForData -- " + detail);
}

[[noreturn]] void failIncomplete() {
    fail("connection closed before the response was complete");
}

[[noreturn]] void failTooLarge() {
    fail("response too large");
}

// What stands before the separator. The rest of the text is what stands behind it.
std::string_view takeUntil(char separator, std::string_view& text) {
    const std::string_view taken = text.substr(0, text.find(separator));
    text.remove_prefix(std::min(taken.size() + 1, text.size()));
    return taken;
}

}  // namespace

bool CHTTPResponse::wait(DataKind kind, int timeoutMs) {
    TRACE(SOCK_HTTP, DBG2, "CHTTPResponse::wait");
    LOG(SOCK_HTTP, DBG3) << "waiting for response -- timeout: " << timeoutMs
                         << " data: " << int(kind);
    const host::Waiting waiting({std::chrono::milliseconds(timeoutMs > 0 ? timeoutMs : -1)});
    while (!dataReceived(kind) && !waiting.over())
        checkForData(int(waiting.rest().limit.count()));
    return dataReceived(kind);
}

bool CHTTPResponse::checkForData(int timeoutMs) {
    TRACE(SOCK_HTTP, DBG2, "CHTTPResponse::checkForData");
    if (m_state == Complete)
        return true;
    if (m_state == Body && m_contentLength > int64_t(largestBody) && hasBody())
        failTooLarge();
    if (!m_stream.dataAvailable(timeoutMs))
        return false;
    LOG(SOCK_HTTP, DBG3) << "parsing request -- response state: " << int(m_state);
    if (m_state == Body) {
        readBody();
    } else if (readLine()) {
        if (m_state == StatusLine)
            parseStatusLine();
        else if (!m_line.empty())
            parseHeader();
        else
            endHeaders();
        m_line.clear();
    }
    return true;
}

// Goes on with the line as far as it has come. Whether that was its end.
bool CHTTPResponse::readLine() {
    char c;
    int count;
    while ((count = read(&c, 1)) > 0) {
        if (++m_headSize > largestHead)
            failTooLarge();
        if (c == '\n') {
            if (m_line.ends_with('\r'))
                m_line.pop_back();
            return true;
        }
        m_line += c;
    }
    if (count < 0 && m_headSize > 0)
        failIncomplete();
    return count < 0;
}

void CHTTPResponse::parseStatusLine() {
    if (m_line.empty())
        fail("invalid response status line");
    LOG(SOCK_HTTP, DBG3) << "read HTTP response status line: '" << m_line << "'";
    std::string_view reason = m_line;
    const std::string_view version = takeUntil(' ', reason), code = takeUntil(' ', reason);
    std::from_chars(code.data(), code.data() + code.size(), m_statusCode);
    LOG(SOCK_HTTP, DBG2) << "parsed HTTP response into '" << version << "' '" << m_statusCode
                         << "' '" << reason << "'";
    m_state = Headers;
}

void CHTTPResponse::parseHeader() {
    LOG(SOCK_HTTP, DBG3) << "read HTTP response header line: '" << m_line << "'";
    if (isBlank(m_line[0])) {
        const std::string_view text = trim(m_line);
        LOG(SOCK_HTTP, DBG2) << "continuing HTTP header '" << m_lastHeader << "': '" << text << "'";
        m_headers[m_lastHeader] += text;
        return;
    }
    std::string_view value = m_line;
    const std::string_view name = trim(takeUntil(':', value));
    value = trim(value);
    LOG(SOCK_HTTP, DBG2) << "parsed HTTP header into '" << name << "': '" << value << "'";
    m_lastHeader = toLower(std::string(name));
    m_headers[m_lastHeader] = value;
}

void CHTTPResponse::endHeaders() {
    if (toLower(getHeader("transfer-encoding")) == "chunked")
        fail("Transfer-Encoding: chunked is NOT supported");
    if (m_headers.contains("content-length"))
        m_contentLength = stringToInt64(getHeader("content-length"));
    else if (!hasBody())
        m_contentLength = 0;
    m_state = m_contentLength == 0 ? Complete : Body;
}

void CHTTPResponse::readBody() {
    std::array<char, 16384> piece;  // as much as TLS has at a time
    const int count = read(piece.data(), piece.size());
    if (count < 0) {
        if (int64_t(m_body.size()) < m_contentLength && hasBody())
            failIncomplete();
        LOG(SOCK_HTTP, DBG2) << "HTTP response body complete (EOF)";
        m_state = Complete;
        return;
    }
    const std::string_view text(piece.data(), size_t(count));
    LOG(SOCK_HTTP, DBG3) << "read HTTP body: '" << text << "'";
    m_body += text;
    if (m_body.size() > largestBody)
        failTooLarge();
    if (m_contentLength > 0 && int64_t(m_body.size()) >= m_contentLength) {
        LOG(SOCK_HTTP, DBG2) << "HTTP response body complete (CL)";
        m_state = Complete;
    }
}

// What is there. 0: nothing, -1: the connection has ended.
int CHTTPResponse::read(void* buffer, int size) {
    // The end of a TLS connection of which the peer hasn't told. Many servers do that.
    constexpr int endedWithoutNotice = 22;
    int error;
    const int count = m_stream.socket()->read(CTCPSocket::NoWait, buffer, size, error);
    if (error != 0 && error != endedWithoutNotice)
        failIncomplete();
    return count;
}

std::string CHTTPResponse::getHeader(const std::string& name) const {
    const auto header = m_headers.find(toLower(name));
    return header == m_headers.end() ? std::string() : header->second;
}

CHTTPResponseBody CHTTPResponse::beginBody() {
    TRACE(SOCK_HTTP, DBG2, "CHTTPResponse::beginBody");
    waitForHeaders(-1);
    return CHTTPResponseBody(m_stream);
}

void CHTTPResponseBody::readString(std::string& line) {
    TRACE(SOCK_HTTP, DBG2, "CHTTPResponseBody::readString");
    line.clear();
    m_stream.readLine(line);
}

void CHTTPResponseBody::readMap(std::map<std::string, std::string>& map) {
    std::string line;
    readString(line);
    LOG(SOCK_HTTP, DBG2) << "unpacking " << line.size() << " bytes: " << line;
    map = escapedTextToMap(line);
}

bool CHTTPResponseBody::readCheck(const std::string& expected, bool throwOnMismatch) {
    std::string line;
    readString(line);
    if (line != expected && throwOnMismatch)
        throw std::runtime_error(
            "CHTTPResponseBody::readCheck -- HTTP response body does not match -- expected: " +
            expected + " actual: " + line);
    return line == expected;
}
