#include "app/session_link.h"

#include <gtest/gtest.h>

#include "config/testing.h"
#include "log/config.h"
#include "text/uri.h"

namespace {

TEST(SessionLink, tellsHowToEnterTheSession) {
    const TestSite site{{"COMPANY", "site_one_eu"}};
    const std::string scheme = "harlen-site-one-eu:";
    const struct {
        std::string link;
        std::optional<std::string> startInfo;
    } cases[] = {
        {scheme + "?supportSessionStartInfo=a%20b", "a b"},
        {"\"HARLEN-site-one-eu:?x=1&supportSessionStartInfo=a&supportSessionStartInfo=b\"", "a"},
        {scheme + "?x=M\xC3\xBCller <1>&supportSessionStartInfo=a b+%25\xC3\xBC", "a b+%\xC3\xBC"},
        {scheme + "//host/", ""},
        {"harlen-site-one:?supportSessionStartInfo=a", {}},
    };
    for (const auto& [link, startInfo] : cases)
        EXPECT_EQ(dharl::startInfoOf(link), startInfo) << link;
    EXPECT_THROW(dharl::startInfoOf("\"\""), net::uri_syntax_error);
    EXPECT_THROW(dharl::startInfoOf(scheme + "?a=%2"), net::percent_decoding_error);
}

TEST(SessionLink, isLoggedWithoutItsSecretsWhenItIsAnother) {
    const TestSite site{{"COMPANY", "acme"}};
    const struct {
        const char *link, *logged;
    } cases[] = {
        {"HTTP://me:secret@host:80/a%20b", "http://host/a%20b"},
        {"https://[::1]:444/@?a=/%26&supportSessionStartInfo=secret#x",
         "https://[::1]:444/@?a=/%26&supportSessionStartInfo=hidden#x"},
    };
    for (const auto& [link, logged] : cases) {
        const tavlo::Capture log(tavlo::Category::HARLEN_CLIENT);
        EXPECT_FALSE(dharl::startInfoOf(link));
        EXPECT_TRUE(log.contains("bad URL [" + std::string(logged) + "]")) << link;
    }
}

}  // namespace
