#include "ui/tray/runner.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <QMenu>
#include <QTimer>
#include <functional>
#include <future>
#include <optional>

#include "agent/remote/harlen_client_proxied_server.h"
#include "agent/remote/proxied_proxy_gui_client.h"
#include "agent/remote/testing.h"
#include "host/clock.h"
#include "host/testing.h"
#include "log/config.h"
#include "nls/testing.h"
#include "nls/translator.h"
#include "platform/singleton_app.h"
#include "runtime/testing.h"
#include "ui/testing.h"

using namespace std::chrono_literals;

namespace {

// The agent's service, in this process.
struct Service {
    Service() { transport.listen("agent", FilePerms::ownerOnly()); }

    TestHarlenClient agent;
    TestContext context;
    dato::rp::Server server{context};
    TransportServerIPC& transport = server.transport();
    ProxiedProxyGUIClient prompt{server};
    HarlenClientProxiedServer shown{agent, server};
    harlen::remote::Offer offer{server};
};

// Steps that are taken while the user interface runs, each as soon as what it waits for is true.
class Script {
public:
    struct Step {
        std::function<bool()> isReady;
        std::function<void()> act;
    };

    explicit Script(std::vector<Step> steps) : m_steps(std::move(steps)) {
        current = this;
        qAddPreRoutine([] { QTimer::singleShot(0, [] { current->go(); }); });
    }
    ~Script() { EXPECT_EQ(m_next, m_steps.size()); }

private:
    void go() {
        if (m_next < m_steps.size() && m_steps[m_next].isReady()) {
            host::shiftClocks(0s, 2s);
            m_steps[m_next++].act();
        }
        QTimer::singleShot(20, qApp, [this] { go(); });
    }

    static inline Script* current = nullptr;
    const std::vector<Step> m_steps;
    size_t m_next = 0;
};

QList<QAction*> entries() {
    for (QWidget* each : QApplication::topLevelWidgets())
        if (const auto* menu = qobject_cast<QMenu*>(each))
            return menu->actions();
    return {};
}

TEST(UIRunner, followsTheService) {
    host::TestHost machine;
    machine.set({{"sessions", nlohmann::json::array()}});
    const tavlo::Capture log(tavlo::Category::HARLEN_CLIENT);
    std::optional<Service> service;
    const auto isOffline = [] { return entries().size() == 2; };
    const auto isOnline = [] { return entries().size() == 6; };
    const auto hasFailed = [&] { return isOffline() && log.contains("failed to connect"); };
    const auto isAsked = [] { return QApplication::activeModalWidget() != nullptr; };
    host::AbortFlag stopWaiting = false;
    std::future<void> question;
    const Script script({
        {hasFailed, [&] { service.emplace(); }},
        {isOnline, [&] { service.reset(); }},
        {isOffline, [&] { service.emplace(); }},
        {isOnline,
         [&] {
             question = std::async(std::launch::async, [&] {
                 service->prompt.getCredentials("proxy:3128", {.abort = &stopWaiting});
             });
         }},
        {isAsked, [&] { service->transport.closeClient("4"); }},
        {isOffline, [&] { EXPECT_FALSE(isAsked()); }},
        {isOnline, [&] { service->shown.eventFarewell(); }},
    });
    EXPECT_EQ(UIRunner("agent").run(), 0);
    stopWaiting = true;
    EXPECT_TRUE(log.contains("received farewell from service -- exiting"));
}

TEST(UIRunner, speaksTheLanguageOfTheService) {
    host::TestHost machine;
    machine.set({{"sessions", nlohmann::json::array()}});
    const nls::testing::PackFolder folder;
    const std::string pack = folder.write(nls::testing::pack({{"&About...", "&Info..."}}));
    Service service;
    signals::signal<> changed;
    service.offer.event(harlen::remote::names::languageChanged, changed);
    service.offer.function(harlen::remote::names::language,
                           [&] { return std::pair<std::string, std::string>("de-de", pack); });
    const Script script({
        {[] { return entries().size() == 6; },
         [&] {
             EXPECT_EQ(entries()[0]->text(), "&Info...");
             folder.write(nls::testing::pack({{"&About...", "&Apropos..."}}));
             changed.emit();
         }},
        {[] { return entries()[0]->text() == "&Apropos..."; },
         [&] { service.shown.eventFarewell(); }},
    });
    EXPECT_EQ(UIRunner("agent").run(), 0);
    currentTranslator().resetIndex();
}

TEST(UIRunner, runsOncePerSession) {
    const host::TestHost machine;
    ASingletonApp other("harl-ui-15000797759877472742", false);
    ASSERT_TRUE(other.tryLock(0s, false));
    EXPECT_EQ(UIRunner("agent").run(), 31);
}

}  // namespace
