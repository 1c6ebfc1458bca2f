#include "state/action_base.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <optional>
#include <stdexcept>

#include "state/continuous_action.h"
#include "state/momentary_action.h"
#include "state/state_adapter.h"
#include "state/testing.h"

namespace {

using testing::ElementsAre;
using enum Availability;
using enum MomentaryActionState;

// How often an action announced a new appearance.
class Announcements {
public:
    explicit Announcements(MomentaryActionBase& action) {
        action.appearanceChanged.connect(&m_slots, [this] { ++m_count; });
    }
    int take() { return std::exchange(m_count, 0); }

private:
    int m_count = 0;
    signals::has_slots m_slots;
};

TEST(Action, IsAvailableUnlessSomethingSpeaksAgainstIt) {
    MomentaryActionBase action("act");
    auto& availability = action.availability();
    EXPECT_EQ(availability.getName(), "act:availability");
    EXPECT_EQ(availability.getValue(), Enabled);
    EXPECT_EQ(availability.getValueText(), "");

    action.markRunning();
    EXPECT_EQ(action.state().getValue(), Running);
    EXPECT_EQ(availability.getValue(), Busy);
    EXPECT_EQ(availability.getValueText(), "The action is busy.");

    action.setAvailability(Busy, "reason");
    EXPECT_EQ(availability.getValueText(), "reason;The action is busy.");
    action.setAvailability(Disabled, "reason");
    EXPECT_EQ(availability.getValue(), Disabled);
    EXPECT_EQ(availability.getValueText(), "reason");
    EXPECT_EQ(action.getDefaultAvailability(), Disabled);

    action.setAvailability(Enabled, "");
    action.setBusy(false);
    EXPECT_EQ(availability.getValue(), Enabled);
    EXPECT_EQ(availability.getValueText(), "");
}

TEST(Action, HasTextsForOneStateOrForAll) {
    MomentaryActionBase action("act");
    Announcements announced(action);
    action.setAppearanceForAllStates(ActionAttributes().text("Do").iconText("D").toolTip("Does"));
    EXPECT_EQ(announced.take(), 1);
    action.setAppearance(Running, ActionAttributes().text("Doing").toolTip("Does"));
    EXPECT_EQ(announced.take(), 1);
    EXPECT_EQ(action.text(), "Do");
    action.setState(Running);
    EXPECT_EQ(announced.take(), 1);
    EXPECT_EQ(action.text(), "Doing");
    EXPECT_EQ(action.iconText(), "D");
    EXPECT_EQ(action.toolTip(), "Does");

    action.setAppearance(Running, ActionAttributes().iconText("D"));
    EXPECT_EQ(announced.take(), 0) << "looks as before";
    action.setAppearanceForAllStates(ActionAttributes().iconText("I"));
    EXPECT_EQ(action.iconText(), "D") << "has a text of its own by now";
}

TEST(Action, TellsWhoeverSetsATextWhetherItIsNew) {
    using enum AppearanceAttribute;
    MomentaryActionBase action("act");
    Announcements announced(action);
    EXPECT_TRUE(action.setAttribute(MomentaryActionBase::AnyState, Text, "Do"));
    EXPECT_EQ(announced.take(), 1);
    EXPECT_FALSE(action.setAttribute(Idle, Text, "Do")) << "as for all states";
    EXPECT_TRUE(action.setAttribute(Idle, Text, "Go", MomentaryActionBase::Announce::No));
    EXPECT_EQ(announced.take(), 0);
    EXPECT_EQ(action.text(), "Go");
}

TEST(Action, AnnouncesNewConfirmationFlagsButNotANewMessage) {
    MomentaryActionBase action("act");
    action.setConfirmation(Idle, "Sure?", 0);
    Announcements announced(action);
    action.setAppearance(Idle, ActionAttributes().confirmation("Really?", 0));
    EXPECT_EQ(announced.take(), 0);
    action.setAppearance(Idle, ActionAttributes().confirmation("Really?", 4));
    EXPECT_EQ(announced.take(), 1);
    action.setConfirmation(Idle, "Sure?", 0);
    EXPECT_EQ(announced.take(), 0);
    EXPECT_EQ(action.confirmationMessage(), "Sure?");
}

TEST(Action, EscapesAConfirmationMessageThatIsPlainText) {
    const struct {
        std::string message;
        int flags;
        std::string stored;
    } cases[] = {
        {"abc", 1, "abc"},
        {"a < b", 1, "<b></b>a &lt; b"},
        {"a <i>b</i>", 4, "a <i>b</i>"},
        {"", 5, ""},
    };
    for (const auto& [message, flags, stored] : cases) {
        MomentaryActionBase action("act");
        action.setConfirmation(Idle, message, flags);
        EXPECT_EQ(action.confirmationMessage(), stored);
        EXPECT_EQ(action.confirmationFlags(), flags);
    }
}

TEST(Action, LetsTheConfirmationMessageBeRefreshedEachTimeItIsRead) {
    MomentaryActionBase action("act");
    signals::has_slots observer;
    int requests = 0;
    action.eventConfirmationRequested.connect(&observer, [&] {
        if (++requests == 1)
            throw std::runtime_error("service is gone");
        action.setConfirmation(Idle, action.confirmationMessage() + "?", 0);
    });
    EXPECT_THROW(action.confirmationMessage(), std::runtime_error);
    EXPECT_EQ(action.confirmationMessage(), "?");
    EXPECT_EQ(action.confirmationMessage(), "??");
    EXPECT_EQ(requests, 3);
}

TEST(Action, CallsNothingDeadWhenItDiesUnderItsObservers) {
    StateSimple<bool> condition("condition", true);
    std::optional<ContinuousActionBase> action(std::in_place, "act");
    action->availability().addChild(std::make_unique<StateAdapter<bool, Availability>>(
        &condition, Hidden, [](bool on) { return on ? Enabled : Disabled; }));
    action->markRunning();
    action->setBusy(true);

    ContinuousActionBase& dying = *action;
    std::vector<std::string> seen;
    signals::has_slots observer;
    const auto look = [&](std::string what) {
        return [&, what] {
            seen.push_back(what + std::to_string(int(dying.getDefaultAvailability())));
        };
    };
    dying.availability().eventChanged.connect(&observer, look("changed"));
    dying.availability().eventDestroyed.connect(&observer, look("destroyed"));
    dying.appearanceChanged.connect(&observer, look("appearance"));
    dying.eventStopRequested.connect(&observer, look("stop"));
    action.reset();
    condition.set(false);
    EXPECT_THAT(seen, ElementsAre("destroyed3"));
}

}  // namespace
