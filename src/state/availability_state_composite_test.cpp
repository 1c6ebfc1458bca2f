#include "state/availability_state_composite.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <memory>
#include <optional>

#include "log/testing.h"
#include "runtime/testing.h"
#include "state/state_adapter.h"
#include "state/state_simple.h"
#include "state/testing.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using enum Availability;
using enum CombineOp;

using Child = StateSimple<Availability>;

TEST(AvailabilityStateComposite, TakesTheTextsOfTheValuesThatDecide) {
    struct Part {
        Availability value;
        std::string text;
    };
    const struct {
        CombineOp op;
        std::vector<Part> children;
        Part result;
    } cases[] = {
        {Min, {}, {Disabled, ""}},
        {Min, {{Enabled, ""}, {Busy, "busy"}}, {Busy, "busy"}},
        {Min, {{Busy, "a"}, {Enabled, "x"}, {Busy, "b"}, {Busy, ""}}, {Busy, "a;b"}},
        {Min, {{Busy, ""}, {Busy, "b"}}, {Busy, ";b"}},
        {Max, {{Busy, "a"}, {Enabled, "x"}, {Hidden, "b"}, {Enabled, "y"}}, {Enabled, "x;y"}},
        {And, {{Enabled, "x"}, {Hidden, "y"}, {Busy, "z"}}, {Hidden, "y"}},
        {And, {{Enabled, "x"}, {Busy, "y"}}, {Busy, "x;y"}},
        {Or, {{Hidden, "x"}, {Busy, "y"}, {Enabled, "z"}, {Hidden, "w"}}, {Enabled, "y;z"}},
        {Sum, {{Disabled, "x"}, {Hidden, "y"}, {Disabled, "z"}}, {Busy, "x;y;z"}},
        {Sum, {{Enabled, ""}, {Busy, ""}}, {Enabled, ""}},
    };
    for (const auto& [op, children, result] : cases) {
        AvailabilityStateComposite composite(op, Disabled);
        for (const auto& [value, text] : children) {
            auto child = std::make_unique<Child>("", value);
            child->setText(text);
            composite.addChild(std::move(child));
        }
        EXPECT_EQ(composite.getValue(), result.value) << &result - &cases[0].result;
        EXPECT_EQ(composite.getValueText(), result.text);
    }
}

TEST(AvailabilityStateComposite, ForgetsAChildThatDiesHoweverOftenItWasAdded) {
    AvailabilityStateComposite composite(Min, Enabled);
    std::optional<Child> dying(std::in_place, "dying", Busy);
    dying->setText("busy");
    Child other("other", Disabled);
    composite.addChild(*dying);
    composite.addChild(other);
    composite.addChild(*dying);
    other.set(Enabled);
    EXPECT_EQ(composite.getValueText(), "busy;busy");

    Heard heard(composite);
    dying.reset();
    EXPECT_THAT(heard, ElementsAre("3", "2->3 'busy;busy'->''"));
}

TEST(AvailabilityStateComposite, FollowsAChildUntilItsLastEntryIsRemoved) {
    AvailabilityStateComposite composite(Min, Enabled);
    Child child("child", Busy);
    composite.addChild(child);
    composite.addChild(child);
    EXPECT_TRUE(composite.removeChild(child));
    child.set(Disabled);
    EXPECT_EQ(composite.getValue(), Disabled);
    EXPECT_TRUE(composite.removeChild(child));
    EXPECT_FALSE(composite.removeChild(child));
    EXPECT_EQ(composite.getValue(), Enabled);
    EXPECT_FALSE(child.hasObservers());
}

TEST(AvailabilityStateComposite, ChangesOnTheThreadOfItsDelegator) {
    TestContext context;
    const auto delegator = context.createCallDelegator();
    Child child("child", Busy);
    AvailabilityStateComposite composite(Min, Hidden, "composite", delegator.get());
    bool isThere = false;
    signals::has_slots observer;
    composite.eventValueChanged.connect(&observer, [&] { isThere = delegator->isSameThread(); });
    composite.addChild(child);
    context.settle();
    EXPECT_TRUE(isThere);
    EXPECT_EQ(composite.getValue(), Busy);
}

TEST(AvailabilityStateComposite, MayBeUpdatedWhileAChildDies) {
    std::optional<Child> dying(std::in_place, "dying", Busy);
    AvailabilityStateComposite composite(Min, Hidden);
    // Hears of the end before the composite does, and changes it.
    const StateAdapter<Availability, Availability> adapter(&*dying, Enabled, std::identity());
    composite.addChild(adapter);
    composite.addChild(*dying);
    dying.reset();
    EXPECT_EQ(composite.getValue(), Enabled);
}

TEST(AvailabilityStateComposite, DestroysTheChildrenThatItOwns) {
    std::vector<std::string> destroyed;
    signals::has_slots observer;
    Child foreign("foreign");
    {
        AvailabilityStateComposite composite(Min, Hidden);
        auto owned = std::make_unique<Child>("owned");
        for (const auto* child : {&foreign, owned.get()})
            child->eventDestroyed.connect(&observer, [&](const StateBase<Availability>* dying) {
                destroyed.push_back(dying->getName());
            });
        const Child& again = *owned;
        composite.addChild(std::move(owned));
        composite.addChild(again);
        composite.addChild(foreign);
        composite.removeChild(again);
        EXPECT_THAT(destroyed, IsEmpty());
    }
    EXPECT_THAT(destroyed, ElementsAre("owned"));
    foreign.set(Enabled);
}

TEST(AvailabilityStateComposite, LogsWhatItIsMadeOf) {
    const tavlo::TestLog log;
    log.configure(
        "[tavlo/a]\noutput=agent.log\nannouncements=0\ninclude_prefix=0\ncategory.TEST=Dbg1\n");
    StateSimple<bool> source("source", true);
    Child child("child", Busy);
    AvailabilityStateComposite composite(Min, Hidden, "composite");
    composite.addChild(std::make_unique<StateAdapter<bool, Availability>>(
        &source, Hidden, [](bool on) { return on ? Enabled : Hidden; }, "adapter"));
    composite.addChild(child);
    composite.log(">", "<");
    EXPECT_THAT(log.lines(),
                ElementsAre(">[state-composite] \"composite\" {min operation} = (Availability)2 <",
                            ">    [state-adapter  ] \"adapter (adapted from source)\" ((bool)1) -> "
                            "(Availability)3 (owned)",
                            ">        [state-simple   ] \"source\" = (bool)1 ",
                            ">    [state-simple   ] \"child\" = (Availability)2 "));
}

}  // namespace
