#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "socket/tcp_stream.h"

// Reads a body line by line, waiting for each without limit. It ends at the end of the connection,
// with empty lines.
class CHTTPResponseBody {
public:
    explicit CHTTPResponseBody(const CTCPStream& stream) : m_stream(stream) {}

    void readString(std::string& line);
    void readMap(std::map<std::string, std::string>& map);  // of an escaped text
    // Whether the next line is the expected one. When it isn't and `throwOnMismatch` is set, throws
    // std::runtime_error.
    bool readCheck(const std::string& expected, bool throwOnMismatch);

private:
    CTCPStream m_stream;
};

// The answer to a request, as far as it has come.
//
// Wait for the headers, and then either for the whole body in memory or take it from the stream
// piece by piece, which is the way for a download. Not a byte behind the headers is read before one
// asks for the body, so another protocol can go on with the connection. An answer that breaks off,
// is none or is too large throws std::runtime_error.
class CHTTPResponse {
public:
    enum DataKind { StatusLineRead, HeadersRead, BodyRead };

    explicit CHTTPResponse(const CTCPStream& stream) : m_stream(stream) {}

    // False when time is up. 0 and less: without limit.
    bool wait(DataKind kind, int timeoutMs);
    bool waitForHeaders(int timeoutMs) { return wait(HeadersRead, timeoutMs); }
    bool dataReceived(DataKind kind) const { return m_state > int(kind); }

    // One step of the above: takes what is there, but no more than a line or a piece of the body.
    // False when nothing comes in time.
    bool checkForData(int timeoutMs);

    unsigned getStatusCode() const { return m_statusCode; }
    std::string getHeader(const std::string& name) const;  // in any letter case
    const std::string& getBody() const { return m_body; }
    CHTTPResponseBody beginBody();  // waits for the headers

private:
    enum ParseState { StatusLine, Headers, Body, Complete };

    bool readLine();
    void parseStatusLine();
    void parseHeader();
    void endHeaders();
    void readBody();
    int read(void* buffer, int size);
    bool hasBody() const { return m_statusCode != 204 && m_statusCode != 304; }

    CTCPStream m_stream;
    ParseState m_state = StatusLine;
    std::string m_line;  // as much as there is of the current one
    size_t m_headSize = 0;
    unsigned m_statusCode = 0;
    std::map<std::string, std::string> m_headers;  // by name in lower case
    std::string m_lastHeader;
    int64_t m_contentLength = -1;  // or unknown
    std::string m_body;
};
