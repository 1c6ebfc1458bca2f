#include "socket/http_request.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <random>

#include "log/config.h"
#include "peers/server.h"
#include "runtime/thread.h"

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::Pair;
using testing::StartsWith;

namespace {

const std::string cutOff = "connection closed before the response was complete";
const std::string tooLarge = "response too large";

// A connection to a server that answers as the test wants.
struct Connection {
    explicit Connection(peers::Server::Serve serve)
        : server([serve = std::move(serve)](CTCPSocket& client) {
              peers::readHead(client);
              serve(client);
          }) {
        socket.connect("localhost", server.port());
    }
    explicit Connection(const std::string& answer)
        : Connection([answer](CTCPSocket& client) { peers::send(client, answer); }) {}

    CHTTPResponse beginResponse(const host::Wait& wait = {60s}) {
        return request.beginResponse(socket, wait);
    }

    peers::Server server;
    CTCPSocket socket;
    CHTTPRequest request{"localhost", CHTTPRequest::Get11, "/"};
};

// What goes wrong with an exchange, or nothing.
template <class Call>
std::string errorOf(Call exchange) {
    try {
        exchange();
        return {};
    } catch (const std::runtime_error& error) {
        const std::string text = error.what(), method = "CHTTPResponse::checkForData -- ";
        EXPECT_THAT(text, StartsWith(method));
        return text.substr(method.size());
    }
}

TEST(HTTPExchange, endsWhereItShould) {
    const struct {
        const char *answer, *body, *error;
    } cases[] = {
        {"HTTP/1.0 200 OK\r\n\r\nuntil the end", "until the end", ""},
        {"HTTP/1.1 200 OK\r\nContent-Length: 3\r\n\r\nabcdef", "abc", ""},
        {"HTTP/1.1 200 OK\nContent-Length: 0\n\n", "", ""},
        {"HTTP/1.1 204 No Content\r\n\r\n", "", ""},
        {"HTTP/1.1 304 Not Modified\r\nContent-Length: 100000000\r\n\r\n", "", ""},
        {"HTTP/1.1 200 OK\r\nContent-Length: 3\r\n\r\nab", "", cutOff.c_str()},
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
        std::string body;
        EXPECT_EQ(errorOf([&] {
                      body = connection.request.exchange(connection.socket, {60s}).getBody();
                  }),
                  test.error);
        EXPECT_EQ(body, test.body);
    }
}

TEST(HTTPExchange, expectsNoBodyOfAHead) {
    Connection connection([](CTCPSocket& client) {
        peers::send(client, "HTTP/1.1 200 OK\r\nContent-Length: 3\r\n\r\n");
        peers::stall(client);
    });
    CHTTPRequest request("localhost", CHTTPRequest::Head11, "/");
    EXPECT_EQ(request.exchange(connection.socket, {60s}).getStatusCode(), 200u);
}

TEST(HTTPExchange, stopsAFlood) {
    for (const std::string start : {"HTTP/1.1 200 OK\r\nX-A: ", "HTTP/1.1 200 OK\r\n\r\n"}) {
        SCOPED_TRACE(start);
        Connection connection([&](CTCPSocket& client) {
            peers::send(client, start);
            peers::flood(client);
        });
        EXPECT_EQ(errorOf([&] { connection.request.exchange(connection.socket, {60s}, 100000); }),
                  tooLarge);
    }
}

TEST(HTTPExchange, failsWithABrokenConnection) {
    Connection connection([](CTCPSocket& client) {
        peers::send(client, "HTTP/1.0 200 OK\r\n\r\nabc");
        peers::readHead(client);
        peers::cutOff(client);
    });
    CHTTPResponse response = connection.beginResponse();
    peers::send(connection.socket, "\r\n\r\n");
    EXPECT_EQ(errorOf([&] { response.readBody(); }), cutOff);
}

// Neither of a server that is silent, nor of one that always has another byte.
TEST(HTTPExchange, doesNotWaitForTheServer) {
    const std::string starts[] = {"", "HTTP/1.1 200 OK\r\nCon", "HTTP/1.1 200 OK\r\n\r\n"};
    for (const std::string& start : starts) {
        for (const bool isSilent : {true, false}) {
            SCOPED_TRACE(start + (isSilent ? " silent" : ""));
            const auto serve = [&](CTCPSocket& client) {
                peers::send(client, start);
                int error = 0;
                while (!isSilent && client.writeString("x", error) == 1)
                    std::this_thread::sleep_for(10ms);
                peers::stall(client);
            };
            Connection late(serve), aborted(serve), stopped(serve);
            EXPECT_THROW(late.request.exchange(late.socket, {100ms}), HTTPTimeout);

            host::AbortFlag abort = false;
            CThread thread;
            thread.start([&] {
                EXPECT_THROW(stopped.request.exchange(stopped.socket, {}), HTTPTimeout);
                abort = true;
            });
            std::this_thread::sleep_for(50ms);
            thread.requestStop();
            EXPECT_THROW(aborted.request.exchange(aborted.socket, {-1ms, &abort}), HTTPTimeout);
        }
    }
}

TEST(HTTPResponse, readsHeaders) {
    Connection connection(
        "HTTP/1.1 abc\r\nX-A: a\r\n b\r\n\tc \r\nTwice: 1\r\nTWICE : 2\r\nnone\r\nurl: "
        "a:b\r\n\r\n");
    const CHTTPResponse response = connection.beginResponse();
    EXPECT_EQ(response.getStatusCode(), 0u);
    EXPECT_EQ(response.getHeader("x-a"), "abc");
    EXPECT_EQ(response.getHeader("Twice"), "2");
    EXPECT_EQ(response.getHeader("None"), "");
    EXPECT_EQ(response.getHeader("URL"), "a:b");
}

// Another protocol goes on behind the headers.
TEST(HTTPResponse, leavesTheRestInTheSocket) {
    Connection connection("HTTP/1.1 101 Switching Protocols\r\nUpgrade: x\r\n\r\n\r\nhello");
    connection.beginResponse();
    EXPECT_EQ(peers::readAll(connection.socket), "\r\nhello");
}

TEST(HTTPResponse, isReadInPieces) {
    const std::string longLine(10000, 'x');
    const std::string body = "0 Successful\r\n" + longLine + "\na=1;b=\\;\n2 Failed\nrest";
    Connection connection("HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(body.size()) +
                          "\r\n\r\n" + body + "nothing of ours");
    CHTTPResponse response = connection.beginResponse();
    EXPECT_TRUE(response.readCheck("0 Successful"));
    EXPECT_EQ(response.readString(), longLine);
    EXPECT_THAT(response.readMap(), ElementsAre(Pair("a", "1"), Pair("b", ";")));
    try {
        response.readCheck("0 Successful");
        ADD_FAILURE();
    } catch (const std::runtime_error& error) {
        EXPECT_STREQ(error.what(),
                     "CHTTPResponseBody::readCheck -- HTTP response body does not "
                     "match -- expected: 0 Successful actual: 2 Failed");
    }
    std::string rest;
    char piece[3];
    while (const int size = response.read(piece, sizeof piece))
        rest.append(piece, size_t(size));
    EXPECT_EQ(rest, "rest");
    EXPECT_EQ(response.readString(), "");
}

TEST(HTTPExchange, keepsSecretsOutOfTheLog) {
    const tavlo::Capture log(tavlo::Category::SOCK_HTTP);
    Connection connection(
        "HTTP/1.1 200 OK\r\nLocation: http://me:secret@x/\r\n\r\nsecret=1\nsecret");
    connection.request = CHTTPRequest("h", CHTTPRequest::Get10, "/get_rdf?gskey=secret");
    connection.request.setParameters({{"gskey", "secret"}, {"z", "1"}});
    connection.request.setHeader("Authorization", "Basic secret");
    CHTTPResponse response = connection.beginResponse();
    response.readMap();
    response.readBody();
    EXPECT_EQ(response.getBody(), "secret");
    EXPECT_TRUE(log.contains("writing request: GET /get_rdf?gskey=****&gskey=****&z=1 HTTP/1.0"));
    EXPECT_FALSE(log.contains("secret"));
}

// Pieces of a response and random bytes, in any order.
TEST(HTTPExchange, survivesAnything) {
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
        errors += !errorOf([&] { connection.request.exchange(connection.socket, {60s}); }).empty();
    }
    EXPECT_GT(errors, 0);
    EXPECT_LT(errors, 200);
}

}  // namespace
