#include "socket/proxy_server.h"

#include <gmock/gmock.h>

#include "log/testing.h"

using net::HostPortPair;
using net::ProxyServer;

namespace {

TEST(ProxyServer, isReadFromAUri) {
    const struct {
        const char* text;
        ProxyServer proxy;
        const char* uri;
    } cases[] = {
        {"host:3128", {ProxyServer::Http, {"host", 3128}}, "host:3128"},
        {" \thttp://host ", {ProxyServer::Http, {"host", 80}}, "host:80"},
        {"Socks://host", {ProxyServer::Socks4, {"host", 1080}}, "socks4://host:1080"},
        {"socks5://[::1]", {ProxyServer::Socks5, {"::1", 1080}}, "socks5://[::1]:1080"},
        {"[::1]:3128", {ProxyServer::Http, {"::1", 3128}}, "[::1]:3128"},
        {"http://ada:secret@host:80", {ProxyServer::Http, {"host", 80}}, "host:80"},
        {"direct://", {ProxyServer::Direct, {}}, "direct://"},
    };
    for (const auto& test : cases) {
        EXPECT_EQ(ProxyServer::FromString(test.text), test.proxy) << test.text;
        EXPECT_EQ(test.proxy.ToURI(), test.uri);
        EXPECT_EQ(ProxyServer::FromString(test.uri), test.proxy) << test.uri;
    }
    for (const char* text : {"", "http://", "ftp://host:21", "https://host", "host:0",
                             "host:", "host:80x", ":80", "a/b", "direct://host"})
        EXPECT_EQ(ProxyServer::FromString(text), ProxyServer()) << text;
    EXPECT_EQ(ProxyServer().ToURI(), "");
}

TEST(ProxyServer, isReadFromAProxyScript) {
    const struct {
        const char* text;
        ProxyServer proxy;
        const char* written;
    } cases[] = {
        {"  PROXY   10.0.0.5:8080 ",
         {ProxyServer::Http, {"10.0.0.5", 8080}},
         "PROXY 10.0.0.5:8080"},
        {"socks4\thost", {ProxyServer::Socks4, {"host", 1080}}, "SOCKS host:1080"},
        {"SOCKS5 host:1", {ProxyServer::Socks5, {"host", 1}}, "SOCKS5 host:1"},
        {"Direct", {ProxyServer::Direct, {}}, "DIRECT"},
    };
    for (const auto& test : cases) {
        EXPECT_EQ(ProxyServer::FromPacString(test.text), test.proxy) << test.text;
        EXPECT_EQ(test.proxy.ToPacString(), test.written);
        EXPECT_EQ(ProxyServer::FromPacString(test.written), test.proxy) << test.written;
    }
    for (const char* text : {"", "HTTPS host:443", "DIRECT x", "PROXY"})
        EXPECT_EQ(ProxyServer::FromPacString(text), ProxyServer()) << text;
    EXPECT_EQ(ProxyServer().ToPacString(), "");
}

TEST(ProxyServer, hasAnOrder) {
    const ProxyServer ordered[] = {
        {ProxyServer::Direct, {"z", 9}},   {ProxyServer::Http, {"Host", 80}},
        {ProxyServer::Http, {"host", 80}}, {ProxyServer::Http, {"host", 81}},
        {ProxyServer::Socks4, {"a", 1}},
    };
    for (size_t a = 0; a < std::size(ordered); ++a) {
        for (size_t b = 0; b < std::size(ordered); ++b)
            EXPECT_EQ(ordered[a] < ordered[b], a < b) << a << " " << b;
    }
    EXPECT_EQ((ProxyServer{ProxyServer::Direct, {"a", 1}}), ordered[0]);
}

TEST(ProxyServer, doesNotLogPasswords) {
    tavlo::TestLog log;
    log.configure("[tavlo/test]\noutput=agent.log\ncategory.ALL=DBG4\n");
    ProxyServer::FromString("http://ada:secret@host:x");
    ProxyServer::FromString("direct://ada:secret@host");
    ProxyServer::FromPacString("http://ada:secret@host:80");
    const std::string lines = testing::PrintToString(log.lines());
    EXPECT_THAT(lines, testing::HasSubstr("Unable to parse host and port from host:x"));
    EXPECT_THAT(lines, testing::Not(testing::HasSubstr("secret")));
}

}  // namespace
