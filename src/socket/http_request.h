#pragma once

#include <map>
#include <string>

#include "socket/http_response.h"

// A request to an HTTP server with which there is a connection already.
//
//     CHTTPRequest request("example.com", CHTTPRequest::Get10, "/list");
//     request.setParameter("sort", "by name");
//     const CHTTPResponse response = request.exchange(socket, {std::chrono::minutes(1), &abort});
//     if (response.getStatusCode() == 200)
//         show(response.getBody());
//
// An answer in chunks is refused. Only HTTP/1.1 has them.
class CHTTPRequest {
public:
    enum RequestType : int { Connect, Get10, Head10, Post10, Get11, Head11, Post11 };

    // The host is for the header only. The URI is sent as it is, so it must not hold blanks or
    // control characters; a query in it stays. Throws std::runtime_error when one is empty.
    CHTTPRequest(const std::string& host, RequestType type, const std::string& uri);

    // Letter case doesn't matter in the names. An empty value removes the header. What can't be
    // sent is found when it is to be sent.
    void setHeader(const std::string& name, const std::string& value);
    std::string getHeader(const std::string& name) const;
    bool hasHeader(const std::string& name) const;

    // They become the query. Those that are set already keep their values in the second one.
    void setParameter(const std::string& key, const std::string& value);
    void setParameters(const std::map<std::string, std::string>& parameters);

    void setBody(const std::string& body) { m_body = body; }
    const std::string& body() const { return m_body; }

    std::string verb() const;
    std::string requestTarget() const;  // with the query

    // Sends the request and waits for the whole answer, whatever its status is. Throws HTTPTimeout
    // when the wait is over or the calling thread is asked to stop, within a quarter second, and
    // std::runtime_error when there is no complete answer or its body is too large. HTTP/1.1 gets
    // "connection: close" unless that header is set.
    CHTTPResponse exchange(CTCPSocket& socket, const host::Wait& wait,
                           size_t largestBody = CHTTPResponse::largestBody);
    // The same for the headers only: for an upgrade, or a body that isn't kept in memory.
    CHTTPResponse beginResponse(CTCPSocket& socket, const host::Wait& wait);

    // Only sends it. Throws std::runtime_error and sends nothing when a header has a character that
    // it may not have.
    void writeRequest(CTCPSocket& socket);

private:
    struct Method {
        const char *verb, *protocol;
    };
    struct Header {
        std::string name, value;
    };

    const Method& method(const char* caller) const;

    RequestType m_type;
    std::string m_uri;
    std::map<std::string, std::string> m_parameters;
    std::map<std::string, Header> m_headers;  // by name in lower case
    std::string m_body;
};
