#include "ui/tray/action_reflector.h"

#include <gtest/gtest.h>

#include <QToolButton>

#include "platform/folders.h"
#include "state/continuous_action.h"
#include "state/momentary_action.h"
#include "ui/testing.h"
#include "ui/tray/availability_reflector.h"

namespace {

QColor colourAt(const QIcon& icon, QPointF where) {
    const QImage image = icon.pixmap(32).toImage();
    return image.pixelColor(int(where.x() * image.width()), int(where.y() * image.height()));
}

TEST(ActionReflector, showsTheActionInItsMenuEntry) {
    TestApplication application;
    ContinuousActionBase action("enable");
    action.setAppearanceForAllStates(
        ActionAttributes().text("Enable A&B").iconText("On").toolTip("<now>"));
    QAction entry;
    ActionLook<ContinuousActionState> dots;
    dots.withEllipsis = true;
    const ActionToQActionReflector<ContinuousActionState> reflector(&action, &entry, dots);
    EXPECT_EQ(entry.text(), "Enable A&&B…");
    EXPECT_EQ(entry.iconText(), "On…");
    EXPECT_EQ(entry.toolTip(), "&lt;now&gt;");
    EXPECT_TRUE(entry.isCheckable());
    entry.trigger();  // nothing comes of it
    EXPECT_FALSE(entry.isChecked());

    action.markRunning();
    EXPECT_TRUE(entry.isChecked());
    EXPECT_EQ(entry.property("qel_state"), "2");
    action.finish_p({});
    EXPECT_FALSE(entry.isChecked());

    const auto look = [&](Availability availability) {
        action.setAvailability(availability, "");
        EXPECT_EQ(entry.property("qel_availability"), QString::number(int(availability)));
        return std::pair(entry.isVisible(), entry.isEnabled());
    };
    EXPECT_EQ(look(Availability::Hidden), std::pair(false, false));
    EXPECT_EQ(look(Availability::Disabled), std::pair(true, false));
    EXPECT_EQ(look(Availability::Busy), std::pair(true, false));
    EXPECT_EQ(look(Availability::Enabled), std::pair(true, true));
}

TEST(ActionReflector, marksTheIconOfAnActionThatRuns) {
    TestApplication application;
    MomentaryActionBase action("connect");
    QAction entry;
    const QIcon icon = application.graphics().icon(GraphicsProvider::Icon::App);
    ActionLook<MomentaryActionState> look;
    look.icons = StateIcons<MomentaryActionState>(icon).badge(MomentaryActionState::Running, icon);
    ActionToQActionReflector<MomentaryActionState> reflector(&action, &entry, look);
    EXPECT_EQ(entry.icon().cacheKey(), icon.cacheKey());
    action.markRunning();
    const qint64 badged = entry.icon().cacheKey();
    EXPECT_NE(badged, icon.cacheKey());
    EXPECT_FALSE(entry.icon().isNull());
    action.setAvailability(Availability::Busy, "again");
    EXPECT_EQ(entry.icon().cacheKey(), badged) << "painted once";

    look.busyMovie = &application.graphics().findMovie(GraphicsProvider::Movie::LargeSpinner);
    reflector.setLook(look);
    const qint64 frame = entry.icon().cacheKey();
    EXPECT_NE(frame, badged);
    while (entry.icon().cacheKey() == frame)
        QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
    action.setState(MomentaryActionState::Idle);
    action.setBusy(false);
    action.setAvailability(Availability::Enabled, "");
    EXPECT_EQ(entry.icon().cacheKey(), icon.cacheKey());
}

TEST(ActionReflector, saysWhyAnActionIsNotAvailable) {
    TestApplication application;
    MomentaryActionBase action("connect");
    action.setAppearanceForAllStates(ActionAttributes().text("Connect"));
    QAction entry;
    ActionLook<MomentaryActionState> look;
    look.withReasons = true;
    ActionToQActionReflector<MomentaryActionState> reflector(&action, &entry, look);
    action.setAvailability(Availability::Disabled, "(late);early;late");
    EXPECT_EQ(entry.toolTip(), "Connect\n\nearly\nlate");
    action.setAvailability(Availability::Enabled, "fine");
    EXPECT_EQ(entry.toolTip(), "Connect");

    look.neverEnabled = true;
    reflector.setLook(look);
    EXPECT_TRUE(entry.isVisible() && !entry.isEnabled());
    look.hidden = true;
    reflector.setLook(look);
    EXPECT_FALSE(entry.isVisible());
}

TEST(ActionReflector, goesOverToAnotherActionAndEntry) {
    TestApplication application;
    ContinuousActionBase first("first"), second("second");
    first.setAppearanceForAllStates(ActionAttributes().text("1"));
    second.setAppearanceForAllStates(ActionAttributes().text("2"));
    QAction entry, other;
    ActionToQActionReflector<ContinuousActionState> reflector(nullptr, &entry);
    EXPECT_EQ(entry.text(), "_");
    EXPECT_FALSE(entry.isEnabled());
    reflector.setAction(&first);
    EXPECT_EQ(entry.text(), "1");
    reflector.setAction(&second);
    first.markRunning();
    EXPECT_FALSE(entry.isChecked());
    reflector.setQAction(&other);
    second.markRunning();
    EXPECT_EQ(other.text(), "2");
    EXPECT_TRUE(other.isChecked() && !entry.isChecked());
}

TEST(AvailabilityReflector, showsItOnMenusAndWidgets) {
    using Reflector = AvailabilityStateToQtReflector;
    using enum Availability;
    TestApplication application;
    const struct {
        Reflector::Flags flags;
        std::vector<Availability> states;
        bool isVisible, isEnabled;
    } cases[] = {
        {{}, {Hidden}, false, false},
        {{}, {Enabled, Busy}, true, false},
        {{}, {Enabled}, true, true},
        {Reflector::HiddenOrEnabled, {Disabled}, true, true},
        {Reflector::HiddenOrEnabled, {Enabled, Hidden}, false, false},
        {Reflector::MostlyHiddenOrEnabled, {Enabled, Busy}, false, false},
        {Reflector::KeepMaximum, {Enabled, Hidden}, true, true},
        {Reflector::KeepMaximum | Reflector::MostlyHiddenOrEnabled, {Busy, Hidden}, false, false},
    };
    for (const auto& [flags, states, isVisible, isEnabled] : cases) {
        StateSimple<Availability> state;
        Reflector reflector(state, flags);
        QAction action;
        QMenu menu;
        QWidget widget;
        QToolButton button;
        button.setDefaultAction(&action);
        for (QObject* each : std::initializer_list<QObject*>{&action, &menu, &widget})
            reflector.add(each);
        for (const Availability value : states)
            state.set(value);
        EXPECT_EQ(std::pair(action.isVisible(), action.isEnabled()),
                  std::pair(isVisible, isEnabled));
        EXPECT_EQ(std::pair(menu.menuAction()->isVisible(), menu.isEnabled()),
                  std::pair(isVisible, isEnabled));
        EXPECT_EQ(std::pair(widget.isVisible(), widget.isEnabled()),
                  std::pair(isVisible, isEnabled));
        EXPECT_EQ(button.isVisible(), isVisible);
    }
}

TEST(BadgedIcon, hasTheBadgeInItsCorner) {
    TestApplication application;
    QPixmap red(64, 32), blue(64, 64);
    red.fill(Qt::red);
    blue.fill(Qt::blue);
    const QPointF places[] = {{0.05, 0.1}, {0.95, 0.1}, {0.05, 0.9}, {0.95, 0.9}};  // by corner
    for (int corner = 0; corner < 4; ++corner) {
        const QIcon icon = composeBadgedIcon(red, blue, {.corner = Qt::Corner(corner)});
        EXPECT_EQ(icon.availableSizes(), QList{QSize(64, 32)});
        EXPECT_EQ(colourAt(icon, places[corner]), QColor(Qt::blue));
        EXPECT_EQ(colourAt(icon, places[3 - corner]), QColor(Qt::red));
        EXPECT_EQ(colourAt(icon, places[corner ^ 1]).alpha(), 0) << "the icon has made room";
    }
    const QIcon drawing(
        QString::fromStdString((CEnvironment::GetBaseDir() / "pixmaps/icons/app_icon.svg").path()));
    EXPECT_EQ(composeBadgedIcon(drawing, blue).availableSizes().size(), 5);

    EXPECT_TRUE(composeBadgedIcon(QIcon("/dev/null"), blue).isNull());
    EXPECT_TRUE(composeBadgedIcon(QIcon(), blue).isNull());
}

}  // namespace
