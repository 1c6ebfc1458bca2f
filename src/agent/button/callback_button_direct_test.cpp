#include "agent/button/callback_button_direct.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <chrono>
#include <cstdlib>
#include <future>

#include "agent/button/testing.h"
#include "crypto/hash.h"
#include "crypto/mac.h"
#include "host/clock.h"
#include "host/process.h"
#include "host/test_display.h"
#include "log/config.h"
#include "nls/text.h"
#include "platform/base64.h"
#include "socket/http_text.h"
#include "text/strings.h"

using harlen::CallbackButton;
using harlen::TestButton;
using nlohmann::json;
using testing::ElementsAre;
using testing::HasSubstr;
using namespace std::literals;

namespace {

constexpr auto sha256 = crypto::hash::Algorithm::SHA256;

// Every line of the log, of whatever category.
class WholeLog {
public:
    WholeLog() {
        for (size_t i = 0; i < tavlo::categoryCount; ++i)
            m_captures.push_back(std::make_unique<tavlo::Capture>(tavlo::Category(i)));
    }
    bool contains(std::string_view part) const {
        return std::ranges::any_of(m_captures, [&](auto& log) { return log->contains(part); });
    }

private:
    std::vector<std::unique_ptr<tavlo::Capture>> m_captures;
};

// As the appliance makes it from the request that it has received.
std::string signatureOf(json request, const std::string& key) {
    json& headers = request["headers"];
    const std::string content =
        headers["x-ks-qel-content-nonce"].get<std::string>() + request["body"].get<std::string>();
    const std::string digest =
        crypto::hash::engine().digest(sha256, content.data(), content.size()).toBase64();
    const std::string text = "POST\n" + request["event"].get<std::string>() + "\n" +
                             headers["x-ks-qel-date"].get<std::string>() + ";www.example;" +
                             headers["x-ks-qel-content-nonce"].get<std::string>() + ";" + digest;
    return crypto::mac::engine()
        .create(crypto::mac::Algorithm::HMAC, sha256, {key.data(), key.size(), 'n'})
        ->update(text.data(), text.size())
        .final()
        .toBase64();
}

class CallbackButtonDirect : public testing::Test, protected TestButton {
protected:
    harlen::CallbackButtonProxied m_button{user->client};
};

TEST_F(CallbackButtonDirect, tellsWhatTheApplianceOffers) {
    const std::string form = "FORMDESC:2:f1:";
    appliance.once(page("callback_button_behavior"),
                   {answer(200, json({{"messages", {"[b]a[/b]", ""}},
                                      {"direct_queue_name", "IT"},
                                      {"allow_access_key", true},
                                      {"frontend_survey_form_description", base64Encode(form)},
                                      {"title", "Help"}})
                                    .dump())});
    CallbackButton::Behavior behavior = m_button.behavior("4711", "de-de");
    EXPECT_THAT(*behavior.messages, ElementsAre("[b]a[/b]", ""));
    EXPECT_EQ(*behavior.directQueueName, "IT");
    EXPECT_TRUE(*behavior.allowAccessKey);
    EXPECT_EQ(*behavior.frontendSurveyFormDesc, form);
    EXPECT_EQ(*behavior.title + *behavior.shortTitle, "HelpHelp");
    EXPECT_EQ(*behavior.profileImagePath, machine.path() + "data/bogus");
    const json request = appliance.wait(page("callback_button_behavior"));
    EXPECT_EQ(request["query"], json({{"locale_code", "de-de"}, {"platform", "winNT-64"}}));
    EXPECT_EQ(request["headers"]["accept"], "application/json");

    appliance.once(page("callback_button_behavior"), {answer(200, "[1]")});
    behavior = m_button.behavior("4711", "de-de");
    EXPECT_EQ(*behavior.title + *behavior.shortTitle, "missing titlemissing title");
    EXPECT_FALSE(behavior.allowAccessKey.isSet());
}

TEST_F(CallbackButtonDirect, startsSessionsByKey) {
    const WholeLog log;
    const CallbackButton::SubmitResult result = m_button.submitAccessKey("4711", "en-us", "123456");
    EXPECT_TRUE(result.error->success);
    EXPECT_EQ(*result.supportSessionStartInfo, "110x7731");
    EXPECT_EQ(host::run({"/bin/sh", "-c", "head -c 9 " + *result.wqcInstallerPath})->text,
              "#!/bin/sh");

    const json request = appliance.wait(page("callback_button/submit_access_key"));
    EXPECT_EQ(request["body"],
              R"({"access_key":"123456","locale_code":"en-us","platform":"winNT-64"})");
    EXPECT_EQ(request["query"], json::object());
    EXPECT_EQ(request["headers"]["content-type"], "application/json");
    EXPECT_THAT(request["headers"]["authorization"].get<std::string>(),
                HasSubstr("Signature=" + urlEncode(signatureOf(request, "K3Y")) + "&"));

    appliance.on(page("callback_button/submit_access_key"),
                 {answer(200, R"({"startInfo":110x7731})")});
    EXPECT_FALSE(m_button.submitAccessKey("4711", "en-us", "123456").error->success);
    EXPECT_TRUE(log.contains("HTTP response -- 200 -- "));
    EXPECT_FALSE(log.contains("110x7731"));
    EXPECT_FALSE(log.contains("123456"));
}

TEST_F(CallbackButtonDirect, submitsTheAnswersOfAForm) {
    m_button.submitFrontendSurvey("4711", "de-de", "email=a\\;b=c;n=\xc3\xbc;");
    EXPECT_EQ(appliance.wait(page("callback_button/submit_frontend_survey"))["body"],
              "{\"locale_code\":\"de-de\",\"platform\":\"winNT-64\","
              "\"values\":\"email=a\\\\;b=c;n=\xc3\xbc;\"}");
}

TEST_F(CallbackButtonDirect, startsTheSessionClientItselfWhenThatNeedsMoreRights) {
    std::string launched;
    signals::has_slots slots;
    client.eventLaunchWQC.connect(&slots, [&](auto&, auto& info, const harlen::Desktop& desktop) {
        launched = info + desktop.at("DISPLAY");
    });
    std::optional<host::TestDisplay> display(std::in_place);
    const struct {
        const char* mode;
        bool isElevated, isLaunchedHere;
    } cases[] = {{"0", true, false}, {"1", false, false}, {"1", true, true}, {"2.0", true, true}};
    for (const auto& [mode, isElevated, isLaunchedHere] : cases) {
        machine.set({{"elevated", isElevated}});
        appliance.on(
            page("callback_button/submit_direct"),
            {answer(200, std::string(R"({"startInfo":"INFO","elevationMode":)") + mode + "}")});
        launched.clear();
        const auto result = m_button.submitDirect("4711", "en-us");
        EXPECT_TRUE(result.error->success);
        EXPECT_EQ(launched, isLaunchedHere ? "INFO" + display->name() : "") << mode;
        EXPECT_EQ(*result.supportSessionStartInfo, isLaunchedHere ? "" : "INFO") << mode;
        EXPECT_EQ(result.wqcInstallerPath->empty(), isLaunchedHere) << mode;
    }

    const auto failure = [this] {
        const DetailedError error = *m_button.submitDirect("4711", "en-us").error;
        EXPECT_FALSE(error.success);
        EXPECT_THAT(error.message, HasSubstr("an unexpected error requesting a session"));
        return unpack_ex_tr(error.details);
    };
    client.eventLaunchWQC.connect(&slots, [] { throw std::runtime_error("not signed"); });
    EXPECT_EQ(failure(), "not signed");
    display.reset();
    EXPECT_THAT(failure(), HasSubstr("the user has no desktop for a support session"));
}

TEST_F(CallbackButtonDirect, saysWhyASubmissionFailed) {
    const std::string charset = "application/json; charset=utf-8";
    const struct {
        std::string answer, details;
    } cases[] = {
        {answer(404, R"({"message":"No such key"})"),
         "No such key --- Occurred while making callback button request"},
        {answer(404, R"({"message":"","error":"Closed"})", charset),
         "Closed --- Occurred while making callback button request"},
        {answer(404, R"({"message":"100% used #5"})"), "100% used #5 --- "},
        {answer(500, R"({"message":"","error":""})"),
         "unknown --- Occurred while making callback button request"},
        {answer(400, R"({"error":"Closed"})"), "type must be string, but is null"},
        {answer(400, "Closed"), "not valid JSON"},
        {answer(500, "{}", "Application/JSON"), "content type -- Application/JSON"},
        {answer(302, "{}"), "request (302)"},
        {answer(204, "", "text/plain"), "unexpected content-type -- "},
        {answer(200, "{}", charset), "unexpected content-type -- " + charset},
        {answer(200, R"({"elevationMode":0})"), "type must be string, but is null"},
        {answer(200, R"({"startInfo":"x","elevationMode":true})"),
         "type must be number, but is boolean"},
        {answer(200, R"({"startInfo":"x","elevationMode":3})"), "unhandled elevation mode: 3"},
        {answer(200, R"({"startInfo":"x","elevationMode":-1e300})"),
         "unhandled elevation mode: -2"},
    };
    for (const auto& [answer, details] : cases) {
        appliance.on(page("callback_button/submit_direct"), {answer});
        const DetailedError error = *m_button.submitDirect("4711", "en-us").error;
        EXPECT_FALSE(error.success);
        EXPECT_EQ(error.message, "Failure while submitting information.");
        EXPECT_THAT(unpack_ex_tr(error.details), HasSubstr(details));
    }

    appliance.on("/get_wqc", {"answer 500"});
    agent.settings().setCachedWqcHash("");
    EXPECT_THAT(m_button.submitDirect("4711", "en-us").error->details, HasSubstr("500"));
}

TEST_F(CallbackButtonDirect, refusesOffersThatMakeNoSense) {
    const struct {
        const char *answer, *error;
    } cases[] = {
        {R"({"messages":"a"})", "type must be array, but is string"},
        {R"({"direct_queue_name":1})", "type must be string, but is number"},
        {R"({"allow_access_key":"yes"})", "type must be boolean, but is string"},
        {R"({"frontend_survey_form_description":null})", "type must be string, but is null"},
    };
    for (const auto& [said, expected] : cases) {
        appliance.on(page("callback_button_behavior"), {answer(200, said)});
        try {
            m_button.behavior("4711", "en-us");
            ADD_FAILURE() << said;
        } catch (const dato::rp::Exception& error) {
            EXPECT_THAT(error.what(), HasSubstr(expected));
        }
    }
}

// The id comes from the command line of a user, who must not choose what the agent signs.
TEST_F(CallbackButtonDirect, asksOnlyForButtons) {
    EXPECT_THROW(m_button.behavior("..", "en-us"), std::runtime_error);
    EXPECT_FALSE(m_button.submitDirect(".", "en-us").error->success);

    const std::string path = "/harlen_client/a%2Fb%3Fc%20d%0A-._~/callback_button_behavior";
    appliance.on(path, {answer(200, "{}")});
    m_button.behavior("a/b?c d\n-._~", "en-us");
    appliance.wait(path);
}

TEST_F(CallbackButtonDirect, hasThePackOfALanguage) {
    const std::string pack = machine.path() + "data/en-us.rdf";
    EXPECT_EQ(m_button.fetchRDF("de_AT.UTF-8"), std::pair("en-us"s, pack));
    EXPECT_TRUE(CPath::existsPath(pack));

    // When the web host is silent, the last one comes soon enough for somebody who waits.
    host::shiftClocks(1h, 1h);
    appliance.on("/get_rdf", {"stall"});
    auto call = std::async(std::launch::async, [this] { return m_button.fetchRDF("de_AT.UTF-8"); });
    appliance.wait("/get_rdf");
    host::shiftClocks(6s, 6s);
    EXPECT_EQ(call.get(), std::pair("en-us"s, pack));
}

// A session key can be used only once.
TEST_F(CallbackButtonDirect, requestsNoSessionThatCannotBegin) {
    appliance.once("/get_wqc", {"answer 500"});
    EXPECT_FALSE(m_button.submitAccessKey("4711", "en-us", "123456").error->success);
    appliance.wait("/get_wqc");

    // Nor when its caller has given up.
    appliance.once("/get_wqc", {});
    const dato::rp::Call<CallbackButton::SubmitResult(std::string, std::string, std::string)>
        submit(user->client, "cb-submitAccessKey", {1s});
    try {
        const DetailedError error = *submit("4711", "en-us", "123456").error;
        EXPECT_FALSE(error.success);
        EXPECT_THAT(error.message, HasSubstr("The program for the session is still on its way."));
    } catch (const dato::rp::CallTimeout&) {  // when the answer comes too late
    }
    appliance.wait("/get_wqc");

    const std::string program = "#!/bin/sh\n";
    const std::string digest =
        crypto::hash::engine().digest(sha256, program.data(), program.size()).toHex();
    appliance.tell({answer(200, "0 Successful\nclient.run\n" + digest + "\n" + program)});
    EXPECT_TRUE(m_button.submitDirect("4711", "en-us").error->success);
    const auto submitted = appliance.wait(
        {page("callback_button/submit_direct"), page("callback_button/submit_access_key")});
    EXPECT_EQ(submitted["event"], page("callback_button/submit_direct"));
}

TEST_F(CallbackButtonDirect, endsARequestWhoseCallerHasGone) {
    const auto who =
        server.createBind("who", [] { return dato::rp::Server::currentInvokation().address; });
    const std::string address = dato::rp::Call<std::string()>(user->client, "who")();
    const std::string event = page("callback_button_behavior");
    appliance.on(event, {});
    auto call = std::async(std::launch::async,
                           [this] { EXPECT_ANY_THROW(m_button.behavior("4711", "en-us")); });
    const json connection = appliance.wait(event)["connection"];
    const auto begin = std::chrono::steady_clock::now();
    transport.closeClient(address);
    while (appliance.wait("closed")["connection"] != connection) {
    }
    EXPECT_LT(std::chrono::steady_clock::now() - begin, 10s);
    call.get();
}

// Neither other users nor the end of the service wait for a web host that says nothing.
TEST_F(CallbackButtonDirect, waitsAlone) {
    appliance.on(page("callback_button_behavior"), {"stall"});
    const auto begin = std::chrono::steady_clock::now();
    auto call = std::async(std::launch::async,
                           [this] { EXPECT_ANY_THROW(m_button.behavior("4711", "en-us")); });
    appliance.wait(page("callback_button_behavior"));
    dato::rp::TestClient other;
    harlen::CallbackButtonProxied otherButton(other.client);
    EXPECT_TRUE(otherButton.submitDirect("4711", "en-us").error->success);
    service.reset();
    EXPECT_LT(std::chrono::steady_clock::now() - begin, 10s);
    call.get();
}

}  // namespace

// What a process knows of its desktop is what it was started with.
int main(int count, char** arguments) {
    const char* const display = getenv("DISPLAY");
    if (!display || display != host::TestDisplay::name()) {
        setenv("DISPLAY", host::TestDisplay::name().c_str(), true);
        execv("/proc/self/exe", arguments);
    }
    testing::InitGoogleTest(&count, arguments);
    return RUN_ALL_TESTS();
}
