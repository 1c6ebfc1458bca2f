#include "state/state_simple.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <optional>

#include "log/testing.h"
#include "state/availability.h"
#include "state/harlen_client_state.h"
#include "state/testing.h"

namespace {

using testing::ElementsAre;
using enum Availability;

TEST(StateSimple, TellsOfTheValueFirstAndOfNothingThatStaysTheSame) {
    StateSimple<int> state("state", 1);
    Heard heard(state);
    state.set(1);
    state.set(2);
    state.set(2, "two");
    state.set(2, "two");
    state.set(3);
    state.setText("three");
    state.set(1);
    state.reset();
    EXPECT_THAT(heard, ElementsAre("2", "1->2 ''->''", "2->2 ''->'two'", "3", "2->3 'two'->'two'",
                                   "3->3 'two'->'three'", "1", "3->1 'three'->'three'",
                                   "1->1 'three'->''"));
}

TEST(StateSimple, CanBeSetThroughItsBases) {
    StateSimple<int> state("state", 1);
    SettableStateBase<int>& settable = state;
    settable.set(2);
    EXPECT_EQ(state.getValue(), 2);
    state.setText("two");
    ResettableState& resettable = state;
    resettable.reset();
    EXPECT_EQ(state.getValue(), 1);
    EXPECT_EQ(state.getValueText(), "");
}

TEST(StateSimple, GivesTheReasonOfItsValueUnlessItHasATextOfItsOwn) {
    StateSimple<Availability> state("state", Busy);
    Heard heard(state);
    state.setReason(Enabled, Enabled, "ready");
    state.setReason(Disabled, Busy, "not now");
    state.set(Hidden);
    state.set(Enabled);
    state.setText("always");
    state.set(Disabled);
    state.setText("");
    EXPECT_THAT(heard, ElementsAre("2->2 ''->'not now'", "0", "2->0 'not now'->''", "3",
                                   "0->3 ''->'ready'", "3->3 'ready'->'always'", "1",
                                   "3->1 'always'->'always'", "1->1 'always'->'not now'"));
}

TEST(StateSimple, IgnoresReasonsForRangesThatOverlap) {
    const tavlo::TestLog log;
    log.configure(
        "[tavlo/a]\noutput=agent.log\nannouncements=0\ninclude_prefix=0\ncategory.NONE=Warning\n");
    StateSimple<Availability> state("s", Enabled);
    state.setReason(Disabled, Busy, "first");
    state.setReason(Enabled, Disabled, "reversed");
    state.setReason(Busy, Enabled, "begins inside");
    state.setReason(Hidden, Disabled, "ends inside");
    state.setReason(Hidden, Enabled, "lies around");

    const std::string start = "ignoring setReason because ";
    EXPECT_THAT(log.lines(), ElementsAre(start + "[3] > [1]  [s]",
                                         start + "min [2] already exists in some range [s]",
                                         start + "max [1] already exists in some range [s]",
                                         start + "the range [0, 3] stratles another range [s]"));
    EXPECT_EQ(state.getValueText(), "");
    state.set(Busy);
    EXPECT_EQ(state.getValueText(), "first");
}

TEST(StateSimple, CanStillBeReadWhenItTellsOfItsEnd) {
    std::optional<StateSimple<std::string>> state(std::in_place, "state", "value");
    state->setText("text");
    std::vector<std::string> seen;
    signals::has_slots observer;
    state->eventDestroyed.connect(&observer, [&](const StateBase<std::string>* dying) {
        seen.push_back(dying->getName() + dying->getValue() + dying->getValueText());
    });
    EXPECT_FALSE(state->hasObservers());
    state.reset();
    EXPECT_THAT(seen, ElementsAre("statevaluetext"));
}

TEST(StateSimple, LogsItsValuesWhenAsked) {
    const tavlo::TestLog log;
    log.configure(
        "[tavlo/a]\noutput=agent.log\nannouncements=0\ninclude_prefix=0\ncategory.TEST=Dbg1\n");
    StateSimple<HarlenClientState> state("hc-state");
    state.setLogging(true);
    state.setLogging(true);
    state.set(HarlenClientState::Connected);
    state.setLogging(false);
    state.set(HarlenClientState::Connecting);
    StateSimple<Availability>("a", Busy).log("", "end");
    EXPECT_THAT(log.lines(),
                ElementsAre("->[state-simple   ] \"hc-state\" = (HarlenClientState)Connected ",
                            "[state-simple   ] \"a\" = (Availability)2 end"));
}

}  // namespace
