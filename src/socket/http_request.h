#pragma once

#include <map>
#include <string>

#include "socket/http_response.h"
#include "socket/tcp_stream.h"

// A request to an HTTP server with which there is a connection already.
//
//     CHTTPRequest request("example.com", CHTTPRequest::Get11, "/list");
//     request.setParameter("sort", "by name");
//     CHTTPResponse response = request.beginResponse(CTCPStream(&socket));
//     if (!response.wait(CHTTPResponse::BodyRead, 60000))
//         ...
class CHTTPRequest {
public:
    enum RequestType { Connect, Get10, Head10, Post10, Get11, Head11, Post11 };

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

    // Throws std::runtime_error and sends nothing when a header has a character that it may not
    // have. HTTP/1.1 gets "connection: close" unless that header is set.
    void writeRequest(CTCPStream& stream);
    CHTTPResponse beginResponse(CTCPStream stream);

private:
    struct Header {
        std::string name, value;
    };

    RequestType m_type;
    std::string m_uri;
    std::map<std::string, std::string> m_parameters;
    std::map<std::string, Header> m_headers;  // by name in lower case
    std::string m_body;
};
