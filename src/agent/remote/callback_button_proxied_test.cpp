#include "agent/remote/callback_button_proxied.h"

#include <gtest/gtest.h>

#include <optional>

#include "agent/remote/callback_button_proxied_server.h"
#include "dato/io/log_stream.h"
#include "dato/rp/testing.h"
#include "host/testing.h"
#include "log/config.h"

namespace {

struct Button : harlen::CallbackButton {
    static SubmitResult started(const std::string& info) {
        SubmitResult result;
        result.supportSessionStartInfo.set(info);
        return result;
    }

    Behavior behavior(const std::string& id, const std::string& locale) override {
        if (id.empty())
            throw DetailedErrorException("No such button", "404");
        Behavior behavior;
        behavior.title.set(id + "|" + locale);
        return behavior;
    }
    SubmitResult submitDirect(const std::string& id, const std::string& locale) override {
        return started("direct " + id + locale);
    }
    SubmitResult submitAccessKey(const std::string& id, const std::string& locale,
                                 const std::string& key) override {
        return started("key " + id + locale + key);
    }
    SubmitResult submitFrontendSurvey(const std::string& id, const std::string& locale,
                                      const std::string& values) override {
        return started("survey " + id + locale + values);
    }
    std::pair<std::string, std::string> fetchRDF(const std::string& locale) override {
        return {"en-us", locale + ".rdf"};
    }
};

TEST(CallbackButtonProxied, bringsTheServicesButtonToTheUser) {
    const host::TestHost machine;
    TestContext context;
    dato::rp::Server server{context};
    TransportServerIPC& transport = server.transport();
    transport.listen("agent", FilePerms::ownerOnly());
    std::optional<dato::rp::TestClient> user(std::in_place);
    harlen::CallbackButtonProxied proxy(user->client);
    EXPECT_THROW(proxy.fetchRDF("de"), dato::rp::NoSuchBind);

    Button button;
    std::optional<harlen::CallbackButtonProxiedServer> shown(std::in_place, button, server);
    dato::contrib::TavloLogStream::install();
    const tavlo::Capture log(tavlo::Category::DATO);
    EXPECT_EQ(proxy.submitDirect("4711", "de").supportSessionStartInfo.value(), "direct 4711de");
    EXPECT_EQ(proxy.submitAccessKey("4711", "de", "123").supportSessionStartInfo.value(),
              "key 4711de123");
    EXPECT_EQ(proxy.submitFrontendSurvey("4711", "de", "a=b\\;c;").supportSessionStartInfo.value(),
              "survey 4711dea=b\\;c;");
    EXPECT_TRUE(log.contains("cb-submitAccessKey"));
    EXPECT_FALSE(log.contains("4711")) << "nothing of what starts sessions is logged";

    EXPECT_EQ(proxy.behavior("4711", "de").title.value(), "4711|de");
    EXPECT_EQ(proxy.fetchRDF("de"), std::pair(std::string("en-us"), std::string("de.rdf")));
    const std::string refused = host::failureOf([&] { proxy.behavior("", "de"); });
    EXPECT_NE(refused.find("No such button --- 404"), std::string::npos) << refused;

    shown.reset();
    shown.emplace(button, server);
    user.reset();
    EXPECT_THROW(proxy.fetchRDF("de"), std::runtime_error);
}

}  // namespace
