#include "ui/tray/action_handler.h"

#include <gtest/gtest.h>

#include <QPushButton>
#include <QToolButton>
#include <stdexcept>

#include "agent/remote/testing.h"
#include "log/config.h"
#include "ui/testing.h"

namespace {

class ActionHandlerTest : public testing::Test {
protected:
    static void click(QAction& entry) {
        entry.trigger();
        settle();
    }
    static void settle() {
        QCoreApplication::processEvents();
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    }
    static QList<QMessageBox*> boxes() {
        QList<QMessageBox*> boxes;
        for (QWidget* each : QApplication::topLevelWidgets())
            if (auto* box = qobject_cast<QMessageBox*>(each); box && box->isVisible())
                boxes.append(box);
        return boxes;
    }
    static void answer(QMessageBox::StandardButton button) {
        ASSERT_EQ(boxes().size(), 1);
        ASSERT_TRUE(boxes()[0]->button(button));
        boxes()[0]->button(button)->click();
        settle();
        EXPECT_TRUE(boxes().isEmpty());
    }

    TestApplication m_application;
    TestHarlenClient m_agent;
    HarlenClient::EnableAction& m_enable = m_agent.enableAction();
    HarlenClient::UninstallAction& m_uninstall = m_agent.uninstallAction();
    std::optional<ContinuousActionHelper> m_enableHelper{std::in_place, m_enable,
                                                         [this] { m_enable.start(); }};
    std::optional<MomentaryActionHelper> m_uninstallHelper{std::in_place, m_uninstall,
                                                           [this] { m_uninstall.start(false); }};
    QAction& m_enableEntry = m_enableHelper->entry;
    QAction& m_uninstallEntry = m_uninstallHelper->entry;
};

TEST_F(ActionHandlerTest, startsWhenTheMenuHasClosed) {
    m_uninstallEntry.trigger();
    EXPECT_EQ(m_agent.takeNotes(), "");
    settle();
    EXPECT_EQ(m_agent.takeNotes(), "uninstall; ");

    m_uninstallEntry.trigger();
    m_uninstall.markRunning();  // and so disabled
    settle();
    EXPECT_EQ(m_agent.takeNotes(), "");
}

TEST_F(ActionHandlerTest, asksBeforeItStarts) {
    int declined = 0;
    signals::has_slots slots;
    m_uninstall.eventStartDeclined.connect(&slots, [&] { ++declined; });

    m_uninstall.setAppearanceForAllStates(
        ActionAttributes()
            .text("Uninstall")
            .confirmation("Remove A & B?",
                          ActionAttributes::PlainText | ActionAttributes::YesAndNo));
    click(m_uninstallEntry);
    EXPECT_EQ(boxes()[0]->windowTitle(), "Confirm - Uninstall");
    EXPECT_EQ(boxes()[0]->objectName(), "uninstallActionConfirmation");
    answer(QMessageBox::No);
    EXPECT_EQ(declined, 1);
    click(m_uninstallEntry);
    answer(QMessageBox::Yes);
    EXPECT_EQ(m_agent.takeNotes(), "uninstall; ");

    m_uninstall.setConfirmation(MomentaryActionState::Idle, "Remove?", 0);
    click(m_uninstallEntry);
    click(m_uninstallEntry);  // another box takes the place of the first
    answer(QMessageBox::Ok);
    EXPECT_EQ(m_agent.takeNotes(), "uninstall; ");
    EXPECT_EQ(declined, 1);
}

TEST_F(ActionHandlerTest, asksBeforeItStops) {
    m_enable.markRunning();
    m_enable.setConfirmation(ContinuousActionState::Running, "Disable?", 0);
    click(m_enableEntry);
    EXPECT_FALSE(m_enableEntry.isEnabled());
    answer(QMessageBox::Cancel);
    EXPECT_TRUE(m_enableEntry.isEnabled());
    click(m_enableEntry);
    answer(QMessageBox::Ok);
    EXPECT_EQ(m_agent.takeNotes(), "disable; ");
    EXPECT_TRUE(m_enableEntry.isEnabled());
}

TEST_F(ActionHandlerTest, offersTheWaysToStart) {
    QAction entry;
    ContinuousActionHandler handler(m_enable, entry);  // whoever hears of it starts the action
    std::string started;
    signals::has_slots slots;
    handler.eventStart.connect(&slots, [&] { started += handler.selectedOption() + ";"; });
    click(entry);
    EXPECT_EQ(std::exchange(started, ""), ";");

    QToolButton button;
    button.setDefaultAction(&entry);
    ActionStartOptions options(ActionStartOptions::Selection::One);
    options.eventRefreshRequested.connect(&slots, [&] {
        options.set({{.id = "fast", .label = "Fast & loud", .checked = true},
                     {.id = "", .label = "-"},
                     {.id = "slow", .label = "Slow", .disabled = true}},
                    "fast");
    });
    handler.setStartOptions(&options);
    EXPECT_EQ(button.popupMode(), QToolButton::InstantPopup) << "none is usual yet";
    Q_EMIT entry.menu()->aboutToShow();
    const QList<QAction*> ways = entry.menu()->actions();
    ASSERT_EQ(ways.size(), 3);
    EXPECT_EQ(ways[0]->text(), "Fast && loud");
    EXPECT_TRUE(ways[0]->isChecked() && ways[0]->font().bold());
    EXPECT_TRUE(ways[1]->isSeparator());
    EXPECT_TRUE(!ways[2]->isEnabled() && ways[2]->isCheckable());

    Q_EMIT entry.menu()->triggered(ways[2]);
    click(entry);
    EXPECT_EQ(started, "slow;fast;");

    QAction other;
    handler.setAction(&other);
    EXPECT_FALSE(entry.menu());
    EXPECT_TRUE(other.menu());
    std::string told;
    QObject::connect(&handler, &ActionHandler::running, [&] { told += "running;"; });
    QObject::connect(&handler, &ActionHandler::stopped, [&] { told += "stopped;"; });
    m_enable.markRunning();
    EXPECT_FALSE(other.menu());
    m_enable.finish_p({});
    EXPECT_TRUE(other.menu());
    EXPECT_EQ(told, "running;stopped;");
    handler.setMenuEnabled(false);
    EXPECT_FALSE(other.menu());
}

// As from a mirror of the agent whose service has gone.
TEST_F(ActionHandlerTest, logsWhatTheActionThrows) {
    struct Broken : ContinuousActionBase {
        Broken() : ContinuousActionBase("broken") {}
        void stop() override {
            EXPECT_EQ(QGuiApplication::overrideCursor()->shape(), Qt::WaitCursor);
            throw std::runtime_error("no stop");
        }
    } action;
    action.setAppearanceForAllStates(ActionAttributes().text("Break"));
    ContinuousActionHelper helper(action, [] { throw std::runtime_error("no start"); });

    const tavlo::Capture log(tavlo::Category::REP, tavlo::Level::ERROR);
    click(helper.entry);
    EXPECT_TRUE(log.contains("Exception [no start], action: Break"));
    action.markRunning();
    click(helper.entry);
    EXPECT_TRUE(log.contains("Exception [no stop], action: Break"));
    EXPECT_FALSE(QGuiApplication::overrideCursor());
}

TEST_F(ActionHandlerTest, takesItsBoxesAlong) {
    m_enable.setConfirmation(ContinuousActionState::Stopped, "Enable?", 0);
    click(m_enableEntry);
    m_enable.eventFailure.emit(&m_enable, {false, "It failed.", "Because."});
    ASSERT_EQ(boxes().size(), 2);
    // The failure lies over the question.
    EXPECT_TRUE(QApplication::activeModalWidget()->parentWidget());
    m_enableHelper.reset();
    EXPECT_TRUE(boxes().isEmpty());
}

}  // namespace
