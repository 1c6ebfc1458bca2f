#include "socket/http_request.h"

#include <gtest/gtest.h>

#include <future>

#include "peers/server.h"
#include "socket/http_text.h"

namespace {

// What the server gets, byte for byte.
std::string sent(CHTTPRequest& request) {
    std::promise<std::string> received;
    peers::Server server([&](CTCPSocket& client) { received.set_value(peers::readAll(client)); });
    CTCPSocket socket;
    socket.connect("localhost", server.port());
    std::exception_ptr error;
    try {
        request.writeRequest(socket);
    } catch (...) {
        error = std::current_exception();
    }
    socket.close();
    const std::string text = received.get_future().get();
    if (error) {
        EXPECT_EQ(text, "");
        std::rethrow_exception(error);
    }
    return text;
}

TEST(HTTPRequest, isWrittenInAFixedOrder) {
    CHTTPRequest get("h", CHTTPRequest::Get11, "/a?x=1");
    get.setParameter("b", "c d");
    get.setParameters({{"b", "ignored"}, {"a", "1"}});
    EXPECT_EQ(sent(get), "GET /a?x=1&a=1&b=c%20d HTTP/1.1\r\nconnection: close\r\nhost: h\r\n\r\n");

    CHTTPRequest post("h", CHTTPRequest::Post11, "/p");
    post.setHeader("X-A", "1");
    post.setHeader("x-a", "2");
    post.setHeader("Connection", "upgrade");
    post.setHeader("gone", "1");
    post.setHeader("GONE", "");
    post.setBody(std::string("a\0b\r\n", 5));
    EXPECT_EQ(post.getHeader("X-a"), "2");
    EXPECT_FALSE(post.hasHeader("gone"));
    EXPECT_EQ(sent(post),
              "POST /p HTTP/1.1\r\nConnection: upgrade\r\nhost: h\r\nx-a: 2\r\n"
              "Content-Length: 5\r\n\r\n" +
                  post.body());

    CHTTPRequest old("h", CHTTPRequest::Head10, "/");
    old.setParameter("empty", "");
    EXPECT_EQ(sent(old), "HEAD /?empty= HTTP/1.0\r\nhost: h\r\n\r\n");
}

TEST(HTTPRequest, refusesWhatCantBeSent) {
    const struct {
        const char *name, *value, *error;
    } cases[] = {
        {"a b", "1", "Invalid header name: a b"},
        {"a:", "1", "Invalid header name: a:"},
        {"", "1", "Invalid header name: "},
        {"x-a", "1\r\nx-b: 2", "Invalid header value: 1\r\nx-b: 2"},
        {"x-a", "\x80", "Invalid header value: \x80"},
    };
    for (const auto& test : cases) {
        CHTTPRequest request("h", CHTTPRequest::Get11, "/");
        request.setHeader(test.name, test.value);
        try {
            sent(request);
            ADD_FAILURE() << test.error;
        } catch (const std::runtime_error& error) {
            EXPECT_STREQ(error.what(), test.error);
        }
    }
    EXPECT_THROW(CHTTPRequest("", CHTTPRequest::Get11, "/"), std::runtime_error);
    EXPECT_THROW(CHTTPRequest("h", CHTTPRequest::Get11, ""), std::runtime_error);
    EXPECT_THROW(CHTTPRequest("h", CHTTPRequest::Get11, "/").setParameter("", "1"),
                 std::runtime_error);
    CTCPSocket unconnected;
    EXPECT_THROW(CHTTPRequest("h", CHTTPRequest::Get11, "/").exchange(unconnected, {}),
                 std::runtime_error);
    CHTTPRequest unknown("h", CHTTPRequest::RequestType(7), "/");
    EXPECT_THROW(unknown.verb(), std::runtime_error);
    EXPECT_THROW(sent(unknown), std::runtime_error);
}

TEST(HTTPText, encodesAllButAFewCharacters) {
    EXPECT_EQ(urlEncode("aZ9-._~ /+=&;\xc3\xbc\n"), "aZ9-._~%20%2F%2B%3D%26%3B%C3%BC%0A");
}

TEST(HTTPText, classifiesCharacters) {
    EXPECT_TRUE(isTokenText("Content-Type") && isTokenText("x_y"));
    EXPECT_FALSE(isTokenText("") || isTokenText("a b"));
    EXPECT_TRUE(isPrintableText("") && isPrintableText("a\tb ~"));
    EXPECT_FALSE(isPrintableText("a\n") || isPrintableText("\x7f") || isPrintableText("\x80"));
}

}  // namespace
