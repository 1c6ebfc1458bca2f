#include "ui/tray/action_reflector.h"

#include <gtest/gtest.h>

#include "state/continuous_action.h"
#include "state/momentary_action.h"
#include "ui/testing.h"
#include "ui/tray/badged_icon.h"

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
    const ActionToQActionReflector reflector(action, entry, {.withEllipsis = true});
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
    const ActionToQActionReflector reflector(action, entry, {.icon = icon});
    const qint64 plain = entry.icon().cacheKey();
    EXPECT_EQ(plain, icon.cacheKey());
    action.markRunning();
    EXPECT_NE(entry.icon().cacheKey(), plain);
    EXPECT_FALSE(entry.icon().isNull());
    action.setState(MomentaryActionState::Idle);
    EXPECT_EQ(entry.icon().cacheKey(), plain);
}

TEST(BadgedIcon, putsTheBadgeIntoTheCorner) {
    TestApplication application;
    QPixmap red(64, 32), blue(64, 64);
    red.fill(Qt::red);
    blue.fill(Qt::blue);
    const QIcon icon = composeBadgedIcon(red, blue);
    EXPECT_EQ(icon.availableSizes(), QList{QSize(64, 32)});
    EXPECT_EQ(colourAt(icon, {0.1, 0.1}), QColor(Qt::red));
    EXPECT_EQ(colourAt(icon, {0.95, 0.9}), QColor(Qt::blue));
    EXPECT_EQ(colourAt(icon, {0.95, 0.1}).alpha(), 0);

    EXPECT_TRUE(composeBadgedIcon(QIcon("/dev/null"), blue).isNull());
    EXPECT_TRUE(composeBadgedIcon(QIcon(), blue).isNull());
}

}  // namespace
