#include "agent/remote/proxied_proxy_gui_client.h"

#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <future>
#include <optional>
#include <thread>

#include "agent/remote/proxied_proxy_gui_server.h"
#include "dato/io/log_stream.h"
#include "dato/rp/testing.h"
#include "host/testing.h"
#include "log/config.h"
#include "security/secure_text.h"
#include "security/username_password_credential.h"
#include "text/utf.h"

using namespace std::chrono_literals;

namespace {

using Credential = std::shared_ptr<ICredential>;

Credential makeCredential(std::u16string user, std::string password) {
    return std::make_shared<UsernamePasswordCredential>(
        std::move(user), secureUtf8ToWide(password.data(), password.size()));
}

// "ada:password", or "nothing".
std::string shown(const Credential& credential) {
    const auto logon = toUsernamePasswordCredential(credential);
    if (!logon)
        return "nothing";
    const SecureBuffer::ClearTextScope clear(logon->getPassword());
    return toUtf8(logon->getUsername()) + ":" + toUtf8(clear.wideText());
}

struct Prompt : ProxyGUI {
    explicit Prompt(std::function<Credential(int seconds)> a) : answer(std::move(a)) {}
    Credential getCredentials(const std::string& proxy, const host::Wait& wait) override {
        EXPECT_EQ(proxy, "proxy:3128");
        return answer(int(std::chrono::duration_cast<std::chrono::seconds>(wait.limit).count()));
    }

    const std::function<Credential(int seconds)> answer;
};

class ProxiedProxyGUITest : public testing::Test {
protected:
    ProxiedProxyGUITest() {
        m_machine.set({{"sessions", nlohmann::json::array()}});
        std::promise<void> isMade;
        m_context.enqueue([&] {
            m_service.emplace(m_server);
            isMade.set_value();
        });
        isMade.get_future().get();
        m_transport.listen("agent", FilePerms::ownerOnly());
    }

    host::TestHost m_machine;
    TestContext m_context;
    dato::rp::Server m_server{m_context};
    TransportServerIPC& m_transport = m_server.transport();
    std::optional<ProxiedProxyGUIClient> m_service;
};

TEST_F(ProxiedProxyGUITest, asksTheUser) {
    EXPECT_FALSE(m_service->getCredentials("proxy:3128", {1h}));  // nobody is there

    int seconds = 0;
    Prompt prompt([&](int s) {
        seconds = s;
        return makeCredential(u"ada", "p|ss\\wörd");
    });
    dato::rp::TestClient user;
    const ProxiedProxyGUIServer server(user.client, prompt);
    dato::contrib::TavloLogStream::install();
    const tavlo::Capture log(tavlo::Category::DATO);
    EXPECT_EQ(shown(m_service->getCredentials("proxy:3128", {60s})), "ada:p|ss\\wörd");
    EXPECT_NEAR(seconds, 60, 20) << "what is left of them";
    EXPECT_TRUE(log.contains("invoking bind [gotProxyCredentials]"));
    EXPECT_FALSE(log.contains("wörd"));

    // Whoever comes later isn't asked what has been answered.
    Prompt latePrompt([](int) -> Credential {
        ADD_FAILURE() << "nobody wants to know";
        return nullptr;
    });
    dato::rp::TestClient lateUser;
    const ProxiedProxyGUIServer lateServer(lateUser.client, latePrompt);
    lateUser.context.settle();

    // The answer would have to come in where the question stands.
    Credential answer;
    m_context.enqueue([&] { answer = m_service->getCredentials("proxy:3128", {1h}); });
    m_context.settle();
    EXPECT_FALSE(answer);
}

TEST_F(ProxiedProxyGUITest, aNoCountsAndALateAnswerDoesNot) {
    std::promise<void> mayAnswer;
    std::atomic<int> questions = 0;
    Prompt prompt([&](int) -> Credential {
        if (++questions == 1)
            return nullptr;
        mayAnswer.get_future().get();
        return makeCredential(u"late", "x");
    });
    dato::rp::TestClient user;
    const ProxiedProxyGUIServer server(user.client, prompt);
    EXPECT_FALSE(m_service->getCredentials("proxy:3128", {1h}));

    const tavlo::Capture log(tavlo::Category::SOCK);
    EXPECT_FALSE(m_service->getCredentials("proxy:3128", {50ms}));
    mayAnswer.set_value();
    while (!log.contains("credentials were received, but the waiter already timed out"))
        std::this_thread::yield();
}

TEST_F(ProxiedProxyGUITest, aDialogThatTimedOutDoesNotAnswerTheNextQuestion) {
    std::atomic<int> questions = 0;
    Prompt prompt([&](int seconds) -> Credential {
        if (++questions > 1)
            return makeCredential(u"ada", "x");
        std::this_thread::sleep_for(std::chrono::seconds(seconds) + 50ms);
        return nullptr;
    });
    dato::rp::TestClient user;
    const ProxiedProxyGUIServer server(user.client, prompt);
    EXPECT_FALSE(m_service->getCredentials("proxy:3128", {1s}));
    EXPECT_EQ(shown(m_service->getCredentials("proxy:3128", {1h})), "ada:x");
}

TEST_F(ProxiedProxyGUITest, callersTakeTurns) {
    std::promise<void> isAsked, mayAnswer;
    std::atomic<int> questions = 0;
    Prompt prompt([&](int) {
        if (++questions == 1) {
            isAsked.set_value();
            mayAnswer.get_future().get();
            return makeCredential(u"first", "1");
        }
        return makeCredential(u"second", "2");
    });
    dato::rp::TestClient user;
    const ProxiedProxyGUIServer server(user.client, prompt);
    auto first = std::async([&] { return shown(m_service->getCredentials("proxy:3128", {1h})); });
    isAsked.get_future().get();
    EXPECT_FALSE(m_service->getCredentials("proxy:3128", {50ms}));
    auto second = std::async([&] { return shown(m_service->getCredentials("proxy:3128", {1h})); });
    mayAnswer.set_value();
    EXPECT_EQ(first.get(), "first:1");
    EXPECT_EQ(second.get(), "second:2");
    EXPECT_EQ(questions, 2);
}

TEST_F(ProxiedProxyGUITest, leavesALockedSessionAlone) {
    setenv("XDG_SESSION_ID", "3", 1);
    m_machine.set({{"sessions", {{{"id", 3}, {"user", "root"}, {"locked", true}}}}});
    Prompt prompt([](int) -> Credential {
        ADD_FAILURE() << "nobody is there";
        return nullptr;
    });
    dato::rp::TestClient user;
    const ProxiedProxyGUIServer server(user.client, prompt);
    EXPECT_FALSE(m_service->getCredentials("proxy:3128", {200ms}));
}

// A dialog lets other events run, and one of them may be the end of the connection.
TEST_F(ProxiedProxyGUITest, allMayDieUnderThePrompt) {
    ev::RunnableContext context;
    std::optional<TransportClientIPC> transport(context);
    transport->connect("agent");
    std::optional<dato::rp::Client> client(*transport);
    std::optional<ProxiedProxyGUIServer> server;
    bool isAsked = false;
    Prompt prompt([&](int) {
        server.reset();
        client.reset();
        transport.reset();
        isAsked = true;
        return makeCredential(u"ada", "x");
    });
    server.emplace(*client, prompt);
    auto answer = std::async([&] { return m_service->getCredentials("proxy:3128", {1s}); });
    while (!isAsked)
        context.exec({10ms});
    EXPECT_FALSE(answer.get());
}

}  // namespace
