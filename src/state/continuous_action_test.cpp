#include "state/continuous_action.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "log/testing.h"
#include "state/testing.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using enum Availability;
using enum ContinuousActionState;

class ContinuousAction : public testing::Test, public ContinuousActionBase {
protected:
    ContinuousAction() : ContinuousActionBase("act") {
        state().eventValueChanged.connect(&m_observer, [this](auto now) {
            events.push_back("state " + std::to_string(int(now)));
        });
        eventFailure.connect(&m_observer, [this](auto*, const DetailedError& error) {
            events.push_back("failure " + error.message);
        });
        availability().eventValueChanged.connect(&m_observer, [this](auto now) {
            events.push_back("availability " + std::to_string(int(now)));
        });
    }

    void stop() override { events.push_back("stop"); }

    std::vector<std::string> take() { return std::exchange(events, {}); }

    std::vector<std::string> events;

private:
    signals::has_slots m_observer;
};

TEST_F(ContinuousAction, ReportsAFailureAfterTheChangeOfState) {
    const tavlo::TestLog log;
    log.configure(
        "[tavlo/a]\noutput=agent.log\nannouncements=0\ninclude_prefix=0\ncategory.CORE=Error\n");
    const DetailedError failure{false, "broken", "wire"};
    finish_p(failure);
    EXPECT_THAT(take(), IsEmpty()) << "it didn't run";

    markRunning();
    markRunning();
    setBusy(true);
    take();
    finish_p(failure);
    EXPECT_THAT(take(), ElementsAre("state 0", "failure broken", "availability 3"));
    EXPECT_THAT(log.lines(), ElementsAre("continuous action failed [act] -- broken --- wire"));
}

TEST_F(ContinuousAction, LetsOthersWatchWhetherItRuns) {
    Heard heard(isRunning());
    setState(Waiting);
    markRunning();
    finish_p({});
    EXPECT_THAT(heard, ElementsAre("1", "0->1 ''->''", "0", "1->0 ''->''"));
}

TEST_F(ContinuousAction, NamesItsStatesAfterItself) {
    setName("enable");
    EXPECT_EQ(name(), "enable");
    EXPECT_EQ(state().getName(), "enable:state");
    EXPECT_EQ(availability().getName(), "enable:availability");
    EXPECT_EQ(isRunning().getName(), "enable:isRunning (adapted from enable:state)");
}

TEST_F(ContinuousAction, StopsOnceWhenItIsNoLongerAvailable) {
    setAvailability(Disabled, "");
    EXPECT_THAT(take(), ElementsAre("availability 1")) << "it doesn't run";
    setAvailability(Enabled, "");
    markRunning();
    setAvailability(Busy, "");
    take();
    setAvailability(Disabled, "reason");
    EXPECT_THAT(take(), ElementsAre("stop", "availability 1"));
}

TEST_F(ContinuousAction, KeepsRunningUnavailableWhereThatIsWanted) {
    setStopWhenUnavailable(false);
    setState(Waiting);
    setAvailability(Hidden, "");
    EXPECT_THAT(take(), ElementsAre("state 1", "availability 0"));
    setStopWhenUnavailable(true);
    EXPECT_THAT(take(), ElementsAre("stop"));
}

}  // namespace
