#include "state/state_adapter.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <optional>

#include "state/harlen_client_state.h"
#include "state/state_constant.h"
#include "state/state_simple.h"
#include "state/testing.h"

namespace {

using testing::ElementsAre;
using enum HarlenClientState;

const BooleanStateAdapterExpression isSettled = {Connected, Disconnected};

TEST(StateAdapter, FollowsItsSourceUntilThatDies) {
    std::optional<StateSimple<HarlenClientState>> source(std::in_place, "source", Connecting);
    const StateAdapter<HarlenClientState, bool> adapter(&*source, false, isSettled, "adapter");
    EXPECT_EQ(adapter.getName(), "adapter (adapted from source)");
    EXPECT_TRUE(adapter.isKnown());
    Heard heard(adapter);
    source->set(Connected, "online");
    source->set(Disconnected);
    source->setText("offline");
    source.reset();
    EXPECT_THAT(heard, ElementsAre("1", "0->1 ''->'online'", "1->1 'online'->'offline'", "0",
                                   "1->0 'offline'->''"));
    EXPECT_EQ(adapter.getName(), "adapter (adapted from <null>)");
    EXPECT_FALSE(adapter.isKnown());
}

TEST(StateAdapter, HasItsDefaultValueWithoutASource) {
    auto none = std::make_unique<StateAdapter<int, int>>(nullptr, 7, std::negate());
    const StateAdapter<int, int> adapter(std::move(none), 0, std::negate());
    EXPECT_EQ(adapter.getValue(), -7);
    EXPECT_FALSE(adapter.isKnown());
}

TEST(StateAdapter, ShowsTheLastValueWhenAnObserverBeforeItSetsTheSourceAgain) {
    StateSimple<int> source("source");
    signals::has_slots observer;
    source.eventChanged.connect(&observer, [&] { source.set(2); });
    const StateAdapter<int, int> adapter(&source, 0, [](int value) { return value * 10; });
    source.set(1);
    EXPECT_EQ(adapter.getValue(), 20);
}

TEST(StateAdapter, DestroysASourceThatItOwns) {
    StateSimple<HarlenClientState> state("state");
    auto inner = std::make_unique<StateAdapter<HarlenClientState, bool>>(&state, false, isSettled);
    bool destroyed = false;
    signals::has_slots observer;
    inner->eventDestroyed.connect(&observer, [&] { destroyed = true; });
    {
        const StateAdapter<bool, int> outer(std::move(inner), 0,
                                            [](bool on) { return on ? 5 : 1; });
        EXPECT_EQ(outer.getValue(), 5);
        state.set(Connecting);
        EXPECT_EQ(outer.getValue(), 1);
        EXPECT_FALSE(destroyed);
    }
    EXPECT_TRUE(destroyed);
    state.set(Connected);
}

TEST(StateConstant, StandsForAStateOfEitherValue) {
    const StateAdapter<bool, int> adapter(&constantState(true), 0,
                                          [](bool on) { return on ? 5 : 1; });
    EXPECT_EQ(adapter.getValue(), 5);
    EXPECT_FALSE(constantState(false).getValue());
}

}  // namespace
