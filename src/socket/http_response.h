#pragma once

#include <cstdint>
#include <map>
#include <stdexcept>
#include <string>
#include <vector>

#include "socket/tcp_socket.h"

// The answer to a request, of which the headers have come.
//
// CHTTPRequest::exchange() gives it with its whole body. After beginResponse() the body is still to
// be read, all of it into memory, line by line, or piece by piece as for a download:
//
//     char piece[65536];
//     while (const int size = response.read(piece, sizeof piece))
//         file.write(piece, size);
//
// Nothing behind the headers, the line or the piece is taken from the socket, so another protocol
// can go on with it. Each call waits as long as beginResponse() was told to, and listens to the
// same flag. It throws HTTPTimeout then, and std::runtime_error for what breaks off or is too
// large.
class CHTTPResponse {
public:
    unsigned getStatusCode() const { return m_statusCode; }
    // In any letter case. Of a header that comes several times the first gives the last value.
    std::string getHeader(const std::string& name) const;
    std::vector<std::string> getHeaders(const std::string& name) const;
    // Whether the server takes another request on the same connection, behind the body.
    bool keepsConnection() const;
    const std::string& getBody() const { return m_body; }

    static constexpr size_t largestBody = 64 << 20;
    void readBody(size_t largest = largestBody);

    int read(void* piece, int size);  // 0: that was all

    std::string readString();                      // a line; empty behind the last one
    std::map<std::string, std::string> readMap();  // the same, of an escaped text
    // Whether the next line is the expected one. Throws std::runtime_error if asked to when it
    // isn't.
    bool readCheck(const std::string& expected, bool throwOnMismatch = true);

private:
    friend class CHTTPRequest;

    CHTTPResponse(CTCPSocket& socket, const host::Wait& wait, bool hasBody);

    void parseStatusLine(const std::string& line);
    void parseHeader(const std::string& line);
    std::string readLine(size_t longest);
    int receive(void* piece, int size);

    CTCPSocket* m_socket;
    host::Wait m_wait;
    const char* m_awaited = "header";
    int64_t m_left = -1;  // until the end; negative: that of the connection
    unsigned m_statusCode = 0;
    bool m_keepsByDefault = false;
    std::map<std::string, std::vector<std::string>> m_headers;  // by name in lower case
    std::string m_lastHeader;
    std::string m_body;
};

// The time for an exchange was over, its flag was set or its thread was asked to stop.
class HTTPTimeout : public std::runtime_error {
public:
    using runtime_error::runtime_error;
};
