#include "socket/http_signature.h"

#include <gtest/gtest.h>

#include <ctime>
#include <future>

#include "host/process.h"
#include "peers/server.h"
#include "platform/base64.h"

namespace {

// Computes the signature anew from the bytes of a request, and prints what it covers.
constexpr const char* verifier = R"(
import base64, hashlib, hmac, sys, urllib.parse
key, request = (base64.b64decode(text) for text in sys.argv[1:])
head, body = request.split(b'\r\n\r\n', 1)
first, *lines = head.decode().split('\r\n')
verb, target, protocol = first.split(' ')
headers = {name.lower(): value for name, value in (line.split(': ', 1) for line in lines)}
scheme, parameters = headers['authorization'].split(' ')
assert scheme == 'HMAC-SHA256'
parameters = dict(urllib.parse.parse_qsl(parameters, strict_parsing=True))
names = parameters['SignedHeaders'].split(';')
text = verb + '\n' + target + '\n' + ';'.join(headers[name] for name in names)
mac = hmac.new(key, text.encode(), hashlib.sha256).digest()
assert base64.b64decode(parameters['Signature'], validate=True) == mac
nonce = headers['x-ks-qel-content-nonce']
assert len(bytes.fromhex(nonce)) == 20
digest = hashlib.sha256(nonce.encode() + body).digest()
assert base64.b64decode(headers['x-ks-qel-content-sha256'], validate=True) == digest
print(target, parameters['SignedHeaders'], end='')
)";

std::string verify(CHTTPRequest& request, const std::string& key) {
    std::promise<std::string> received;
    peers::Server server([&](CTCPSocket& client) { received.set_value(peers::readAll(client)); });
    CTCPSocket socket;
    socket.connect("localhost", server.port());
    request.writeRequest(socket);
    socket.close();
    const auto output = host::run(
        {"python3", "-c", verifier, base64Encode(key), base64Encode(received.get_future().get())});
    return output && output->exitCode == 0 ? output->text : "failed";
}

const std::string always = "x-ks-qel-date;host;x-ks-qel-content-nonce;x-ks-qel-content-sha256";

TEST(HTTPSignature, canBeVerifiedByOthers) {
    CHTTPRequest post("example.com", CHTTPRequest::Post11, "/path");
    post.setParameter("b", "x y");
    post.setParameter("a", "1");
    post.setHeader("Content-Type", "application/json");
    post.setBody(std::string("{\"n\": \"\xc3\xbc\0\"}", 12));
    const std::string key("\0key\xff", 5);
    signHTTPRequest(post, {" Content-Type ", "HOST", "absent", "content-type"}, key);
    EXPECT_EQ(verify(post, key), "/path?a=1&b=x%20y " + always + ";content-type");
    EXPECT_EQ(verify(post, "another key"), "failed");

    const std::string first = post.getHeader("authorization");
    signHTTPRequest(post, {}, key);
    EXPECT_NE(post.getHeader("authorization"), first);
    EXPECT_EQ(verify(post, key), "/path?a=1&b=x%20y " + always);

    CHTTPRequest get("example.com", CHTTPRequest::Get11, "/");
    signHTTPRequest(get, {}, "");
    EXPECT_EQ(verify(get, ""), "/ " + always);
}

TEST(HTTPSignature, isDatedNow) {
    CHTTPRequest request("example.com", CHTTPRequest::Get11, "/");
    signHTTPRequest(request, {}, "key");
    tm date{};
    ASSERT_TRUE(
        strptime(request.getHeader("x-ks-qel-date").c_str(), "%a, %d %b %Y %H:%M:%S GMT", &date));
    EXPECT_NEAR(double(timegm(&date)), double(time(nullptr)), 60);
}

}  // namespace
