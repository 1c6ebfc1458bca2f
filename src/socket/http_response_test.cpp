#include "socket/http_response.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <cstring>
#include <random>

#include "peers/server.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Pair;
using testing::StartsWith;

namespace {

const std::string cutOff = "connection closed before the response was complete";
const std::string tooLarge = "response too large";

// A response that comes from a server which does what the test wants.
struct Connection {
    explicit Connection(peers::Server::Serve serve) : server(std::move(serve)) {}
    explicit Connection(const std::string& answer)
        : Connection([answer](CTCPSocket& client) { peers::send(client, answer); }) {}

    CTCPStream connect() {
        socket.connect("localhost", server.port(), 0);
        return CTCPStream(&socket);
    }

    peers::Server server;
    CTCPSocket socket;
    CHTTPResponse response{connect()};
};

// The error that reading the whole response ends with, or none.
std::string errorOf(Connection& connection) {
    try {
        EXPECT_TRUE(connection.response.wait(CHTTPResponse::BodyRead, 60000));
        return {};
    } catch (const std::runtime_error& error) {
        const std::string text = error.what(), method = "CHTTPResponse::checkForData -- ";
        EXPECT_THAT(text, StartsWith(method));
        return text.substr(method.size());
    }
}

TEST(HTTPResponse, isReadStepByStep) {
    Connection connection("HTTP/1.1 200 OK\r\nContent-Length: 3\r\n\r\nabc");
    CHTTPResponse& response = connection.response;
    int steps = 0;
    while (!response.dataReceived(CHTTPResponse::HeadersRead)) {
        ASSERT_TRUE(response.checkForData(60000));
        ++steps;
    }
    EXPECT_EQ(steps, 3);
    EXPECT_EQ(response.getBody(), "");
    EXPECT_TRUE(response.wait(CHTTPResponse::BodyRead, 60000));
    EXPECT_EQ(response.getStatusCode(), 200u);
    EXPECT_EQ(response.getBody(), "abc");
}

TEST(HTTPResponse, endsWhereItShould) {
    const struct {
        const char *answer, *body, *error;
    } cases[] = {
        {"HTTP/1.0 200 OK\r\n\r\nuntil the end", "until the end", ""},
        {"HTTP/1.1 200 OK\nContent-Length: 0\n\n", "", ""},
        {"HTTP/1.1 204 No Content\r\n\r\n", "", ""},
        {"HTTP/1.1 304 Not Modified\r\nContent-Length: 100000000\r\n\r\n", "", ""},
        {"HTTP/1.1 200 OK\r\nContent-Length: 3\r\n\r\nab", "ab", cutOff.c_str()},
        {"HTTP/1.1 200 OK\r\nContent-Le", "", cutOff.c_str()},
        {"HTTP/1.1 200 OK\r\n", "", cutOff.c_str()},
        {"HTTP/1.1 2", "", cutOff.c_str()},
        {"", "", "invalid response status line"},
        {"\r\n", "", "invalid response status line"},
        {"HTTP/1.1 200 OK\r\nTransfer-Encoding: Chunked\r\n\r\n0\r\n\r\n", "",
         "Transfer-Encoding: chunked is NOT supported"},
        {"HTTP/1.1 200 OK\r\nContent-Length: 67108865\r\n\r\nx", "", tooLarge.c_str()},
        {"HTTP/1.1 200 OK\r\nContent-Length: 99999999999999999999\r\n\r\nx", "", tooLarge.c_str()},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.answer);
        Connection connection(test.answer);
        EXPECT_EQ(errorOf(connection), test.error);
        EXPECT_EQ(connection.response.getBody(), test.body);
    }
}

TEST(HTTPResponse, failsWithABrokenConnection) {
    Connection connection([](CTCPSocket& client) {
        peers::send(client, "HTTP/1.0 200 OK\r\n\r\nabc");
        peers::readHead(client);
        peers::cutOff(client);
    });
    ASSERT_TRUE(connection.response.waitForHeaders(60000));
    peers::send(connection.socket, "\r\n\r\n");
    EXPECT_EQ(errorOf(connection), cutOff);
}

TEST(HTTPResponse, readsHeaders) {
    Connection connection(
        "HTTP/1.1 abc\r\nX-A: a\r\n b\r\n\tc \r\nTwice: 1\r\nTWICE : 2\r\nnone\r\nurl: "
        "a:b\r\n\r\n");
    CHTTPResponse& response = connection.response;
    ASSERT_TRUE(response.waitForHeaders(60000));
    EXPECT_EQ(response.getStatusCode(), 0u);
    EXPECT_EQ(response.getHeader("x-a"), "abc");
    EXPECT_EQ(response.getHeader("Twice"), "2");
    EXPECT_EQ(response.getHeader("None"), "");
    EXPECT_EQ(response.getHeader("URL"), "a:b");
}

TEST(HTTPResponse, doesNotWaitForASilentServer) {
    const std::string starts[] = {"", "HTTP/1.", "HTTP/1.1 200 OK\r\n", "HTTP/1.1 200 OK\r\nCon"};
    for (const std::string& start : starts) {
        SCOPED_TRACE(start);
        Connection connection([&](CTCPSocket& client) {
            peers::send(client, start);
            peers::stall(client);
        });
        const auto begin = std::chrono::steady_clock::now();
        EXPECT_FALSE(connection.response.wait(CHTTPResponse::HeadersRead, 100));
        const auto passed = std::chrono::steady_clock::now() - begin;
        EXPECT_GE(passed, std::chrono::milliseconds(95));
        EXPECT_LT(passed, std::chrono::seconds(5));
    }
}

// Another protocol goes on behind the headers.
TEST(HTTPResponse, leavesTheRestInTheSocket) {
    Connection connection([](CTCPSocket& client) {
        peers::send(client, "HTTP/1.1 101 Switching Protocols\r\nUpgrade: x\r\n\r\n\r\nhello");
    });
    ASSERT_TRUE(connection.response.waitForHeaders(60000));
    EXPECT_EQ(peers::readAll(connection.socket), "\r\nhello");
}

TEST(HTTPResponse, stopsAFlood) {
    for (const std::string start : {"HTTP/1.1 200 OK\r\nX-A: ", "HTTP/1.1 200 OK\r\n\r\n"}) {
        SCOPED_TRACE(start);
        Connection connection([&](CTCPSocket& client) {
            peers::send(client, start);
            peers::flood(client);
        });
        EXPECT_EQ(errorOf(connection), tooLarge);
    }
}

TEST(HTTPResponseBody, readsLines) {
    const std::string longLine(10000, 'x');
    Connection connection("HTTP/1.1 200 OK\r\nContent-Length: 100000000\r\n\r\n0 Successful\r\n" +
                          longLine + "\na=1;b=\\;\n2 Failed\nrest");
    CHTTPResponseBody body = connection.response.beginBody();
    EXPECT_TRUE(body.readCheck("0 Successful", true));
    std::string line = "old";
    body.readString(line);
    EXPECT_EQ(line, longLine);
    std::map<std::string, std::string> map;
    body.readMap(map);
    EXPECT_THAT(map, ElementsAre(Pair("a", "1"), Pair("b", ";")));
    EXPECT_FALSE(body.readCheck("0 Successful", false));
    try {
        body.readCheck("0 Successful", true);
        ADD_FAILURE();
    } catch (const std::runtime_error& error) {
        EXPECT_STREQ(error.what(),
                     "CHTTPResponseBody::readCheck -- HTTP response body does not "
                     "match -- expected: 0 Successful actual: rest");
    }
}

TEST(TCPStream, refusesAnEndlessLine) {
    struct Endless : CTCPSocket {
        int read(WaitTypes, void* buffer, int length, int&) override {
            memset(buffer, 'x', size_t(length));
            return length;
        }
    } socket;
    peers::Server server(peers::stall);
    socket.connect("localhost", server.port(), 0);
    std::string line;
    try {
        CTCPStream(&socket).readLine(line);
        ADD_FAILURE();
    } catch (const std::runtime_error& error) {
        EXPECT_STREQ(error.what(), "CTCPStream::readLine -- line too long");
    }
}

// Pieces of a response and random bytes, in any order.
TEST(HTTPResponse, survivesAnything) {
    const std::string pieces[] = {
        "HTTP/1.1 ",        "200", " ",  "\r\n", "\r\n", "\n",  ":",
        "Content-Length: ", "3",   "-1", "\t",   "\v",   "abc", "Transfer-Encoding: chunked"};
    std::mt19937 random(7);
    const auto anyOf = [&](size_t count) { return random() % count; };
    int errors = 0;
    for (int i = 0; i < 200; ++i) {
        std::string answer = anyOf(4) ? "HTTP/1.1 200 OK\r\n" : "";
        for (size_t left = anyOf(40); left > 0; --left) {
            if (anyOf(4))
                answer += pieces[anyOf(std::size(pieces))];
            else
                answer += char(random());
        }
        Connection connection(answer);
        errors += !errorOf(connection).empty();
    }
    EXPECT_GT(errors, 0);
    EXPECT_LT(errors, 200);
}

}  // namespace
