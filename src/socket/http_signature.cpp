#include "socket/http_signature.h"

#include <algorithm>
#include <vector>

#include "crypto/mac.h"
#include "crypto/rand.h"
#include "platform/date_time.h"
#include "socket/http_text.h"
#include "text/strings.h"

void signHTTPRequest(CHTTPRequest& request, const std::set<std::string>& extraSignedHeaders,
                     std::string_view key) {
    constexpr auto sha256 = crypto::hash::Algorithm::SHA256;
    std::vector<std::string> names = {"x-ks-qel-date", "host", "x-ks-qel-content-nonce",
                                      "x-ks-qel-content-sha256"};

    crypto::util::Buffer random(20);
    crypto::rand::engine().fill(random.data(), random.size());
    const std::string nonce = random.toHex();
    const std::string content = nonce + request.body();
    request.setHeader("x-ks-qel-date", CDateTime().asHTTPDate());
    request.setHeader("x-ks-qel-content-nonce", nonce);
    request.setHeader(
        "x-ks-qel-content-sha256",
        crypto::hash::engine().digest(sha256, content.data(), content.size()).toBase64());

    for (const std::string& extra : extraSignedHeaders) {
        const std::string name = toLower(std::string(trim(extra)));
        if (request.hasHeader(name) && std::ranges::find(names, name) == names.end())
            names.push_back(name);
    }

    std::vector<std::string> values;
    for (const std::string& name : names)
        values.push_back(request.getHeader(name));
    const std::string text =
        request.verb() + "\n" + request.requestTarget() + "\n" + joinStrings(values, ";");
    const auto mac = crypto::mac::engine().create(crypto::mac::Algorithm::HMAC, sha256,
                                                  {key.data(), key.size(), 'n'});
    const std::string signature = mac->update(text.data(), text.size()).final().toBase64();
    request.setHeader("Authorization", "HMAC-SHA256 Signature=" + urlEncode(signature) +
                                           "&SignedHeaders=" + urlEncode(joinStrings(names, ";")));
}
