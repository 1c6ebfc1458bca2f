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
using std::chrono::steady_clock;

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

struct State {
    const char* name;
    std::function<bool()> isReached;
};

// Steps that are taken while the user interface runs, each as soon as it is in the step's state.
// When one isn't reached within 20 seconds, the interface is ended.
class Script {
public:
    struct Step {
        State awaited;
        std::function<void()> act;
    };

    explicit Script(std::vector<Step> steps) : m_steps(std::move(steps)) {
        current = this;
        qAddPreRoutine([] { QTimer::singleShot(0, [] { current->go(); }); });
    }
    ~Script() {
        if (m_next < m_steps.size())
            ADD_FAILURE() << "step " << m_next + 1 << " still waited for \""
                          << m_steps[m_next].awaited.name << '"';
    }

private:
    void go() {
        if (m_next < m_steps.size() && m_steps[m_next].awaited.isReached()) {
            host::shiftClocks(0s, 2s);
            m_lastStep = steady_clock::now();
            m_steps[m_next++].act();
        } else if (steady_clock::now() - m_lastStep > 20s) {
            QCoreApplication::exit(1);
        }
        QTimer::singleShot(20, qApp, [this] { go(); });
    }

    static inline Script* current = nullptr;
    const std::vector<Step> m_steps;
    size_t m_next = 0;
    steady_clock::time_point m_lastStep = steady_clock::now();
};

QList<QAction*> entries() {
    for (QWidget* each : QApplication::topLevelWidgets())
        if (const auto* menu = qobject_cast<QMenu*>(each))
            return menu->actions();
    return {};
}

// Only online something follows the line below what is always there.
const State offline{"offline",
                    [] { return !entries().empty() && entries().last()->isSeparator(); }};
const State online{"online", [] { return !entries().empty() && !entries().last()->isSeparator(); }};

TEST(UIRunner, followsTheService) {
    host::TestHost machine;
    machine.set({{"sessions", nlohmann::json::array()}});
    const tavlo::Capture log(tavlo::Category::HARLEN_CLIENT);
    std::optional<Service> service;
    const State failed{"failed to connect",
                       [&] { return offline.isReached() && log.contains("failed to connect"); }};
    const State asked{"asked", [] { return QApplication::activeModalWidget() != nullptr; }};
    host::AbortFlag stopWaiting = false;
    std::future<void> question;
    const Script script({
        {failed, [&] { service.emplace(); }},
        {online, [&] { service.reset(); }},
        {offline, [&] { service.emplace(); }},
        {online,
         [&] {
             question = std::async(std::launch::async, [&] {
                 service->prompt.getCredentials("proxy:3128", {.abort = &stopWaiting});
             });
         }},
        {asked, [&] { service->transport.closeClient("4"); }},
        {offline, [&] { EXPECT_FALSE(asked.isReached()); }},
        {online, [&] { service->shown.eventFarewell(); }},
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
        {online,
         [&] {
             EXPECT_EQ(entries()[0]->text(), "&Info...");
             folder.write(nls::testing::pack({{"&About...", "&Apropos..."}}));
             changed.emit();
         }},
        {{"new language", [] { return entries()[0]->text() == "&Apropos..."; }},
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
