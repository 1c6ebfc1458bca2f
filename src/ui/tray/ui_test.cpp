#include "ui/tray/ui.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <QTimer>

#include "agent/remote/testing.h"
#include "host/clock.h"
#include "host/session.h"
#include "host/testing.h"
#include "log/config.h"
#include "platform/environment.h"
#include "ui/testing.h"

using namespace std::chrono_literals;
using testing::ElementsAre;

namespace {

class UITest : public testing::Test {
protected:
    UITest() { setConsole(true); }

    void setConsole(bool isHere) {
        const uint32_t id = isHere ? host::ownSession() : 99;
        m_machine.set({{"sessions", {{{"id", id}, {"user", "root"}}}}, {"consoleSession", id}});
    }
    // Timers see within a quarter second that the time has passed.
    void pass(std::chrono::seconds time) {
        host::shiftClocks(0s, time);
        QTimer::singleShot(300, &m_application, &QCoreApplication::quit);
        m_application.exec();
    }
    std::vector<std::string> entries() const {
        std::vector<std::string> texts;
        for (const QAction* entry : m_tray.menu.actions())
            if (entry->isVisible())
                texts.push_back(entry->text().toStdString());
        return texts;
    }
    void click(const QString& text) {
        for (QAction* entry : m_tray.menu.actions())
            if (entry->text() == text)
                entry->trigger();
    }
    bool isOnline() const {
        const auto icon = m_application.graphics().icon(GraphicsProvider::Icon::Online);
        return m_tray.icon.icon().pixmap(16).toImage() == icon.pixmap(16).toImage();
    }

    host::TestHost m_machine;
    TestApplication m_application;
    ev::Context m_context{m_application.queue()};
    TestHarlenClient m_agent;
    Tray m_tray;
};

TEST_F(UITest, givesTheTrayToTheNext) {
    m_agent.enableAction().setAppearanceForAllStates(ActionAttributes().text("Enable"));
    m_agent.uninstallAction().setAvailability(Availability::Hidden, "");
    m_agent.description().set("since noon");

    std::unique_ptr<UI> ui = std::make_unique<UIOffline>(m_tray);
    EXPECT_THAT(entries(), ElementsAre("&About...", ""));
    EXPECT_EQ(m_tray.icon.toolTip(), "Service not available");
    ui = std::make_unique<UIOnline>(m_tray, m_agent, m_context);
    EXPECT_THAT(entries(), ElementsAre("&About...", "", "Enable", "", ""));
    EXPECT_EQ(m_tray.icon.toolTip(), "since noon");
    m_agent.description().set("since one");
    EXPECT_EQ(m_tray.icon.toolTip(), "since one");
    ui = std::make_unique<UIOffline>(m_tray);
    EXPECT_THAT(entries(), ElementsAre("&About...", ""));
}

TEST_F(UITest, showsWhetherTheAgentIsOnline) {
    const UIOnline ui(m_tray, m_agent, m_context);
    EXPECT_FALSE(isOnline());
    m_agent.state().set(HarlenClientState::Connected);
    EXPECT_TRUE(isOnline());
    m_agent.connectionType().set(HarlenClientConnectionType::Passive);
    EXPECT_FALSE(isOnline());
    m_agent.passiveAvailable().set(true);
    EXPECT_TRUE(isOnline());
    m_agent.enableAction().setAvailability(Availability::Disabled, "");
    EXPECT_FALSE(isOnline());
}

TEST_F(UITest, tellsHowItsCheckInEnded) {
    using Result = HarlenClient::ConnectNowAction::PassiveResult;
    m_agent.connectNowAction().setAppearanceForAllStates(ActionAttributes().text("Check in"));
    m_agent.connectionType().set(HarlenClientConnectionType::Passive);
    const UIOnline ui(m_tray, m_agent, m_context);
    m_agent.connectNowAction().eventPassiveResult.emit(Result::Succeeded);
    EXPECT_FALSE(QApplication::activeModalWidget()) << "another user's";

    click("Check in");
    Q_EMIT m_tray.icon.activated(QSystemTrayIcon::DoubleClick);
    Q_EMIT m_tray.icon.activated(QSystemTrayIcon::Trigger);
    QCoreApplication::processEvents();
    EXPECT_EQ(m_agent.takeNotes(), "ready; connect; connect and report; ");

    m_agent.connectNowAction().eventPassiveResult.emit(Result::Failed);
    const auto* box = qobject_cast<QMessageBox*>(QApplication::activeModalWidget());
    ASSERT_TRUE(box);
    EXPECT_TRUE(box->text().contains("Unable to Check In at this time."));
}

TEST_F(UITest, asksForStatisticsWhenTheUserComesToTheConsole) {
    setConsole(false);
    const UIOnline ui(m_tray, m_agent, m_context);
    m_agent.takeNotes();
    pass(3s);
    EXPECT_EQ(m_agent.takeNotes(), "");
    setConsole(true);
    pass(5s);
    EXPECT_EQ(m_agent.takeNotes(), "requestSendStats; ");
    pass(10s);
    EXPECT_EQ(m_agent.takeNotes(), "");
}

TEST_F(UITest, takesStatisticsOnlyAtTheConsole) {
    const UIOnline ui(m_tray, m_agent, m_context);
    m_agent.takeNotes();
    HarlenClient::StatsSelection wanted;
    wanted.set(wire::HarlenClient::i_consoleUser::ordinal);
    m_agent.eventConsoleStatsRequested.emit(wanted);
    EXPECT_EQ(m_agent.takeNotes(), "stats of " + CEnvironment::GetUserName() + "; ");

    setConsole(false);
    const tavlo::Capture log(tavlo::Category::HARLEN_CLIENT);
    m_agent.eventConsoleStatsRequested.emit(wanted);
    EXPECT_EQ(m_agent.takeNotes(), "");
    EXPECT_TRUE(log.contains("ignoring request for console stats -- not the active console"));
}

}  // namespace
