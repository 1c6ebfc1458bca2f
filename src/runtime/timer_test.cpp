#include "runtime/timer.h"

#include <gmock/gmock.h>

#include <stdexcept>

#include "host/clock.h"
#include "log/config.h"
#include "runtime/testing.h"

using namespace std::chrono_literals;

namespace {

constexpr int hour = 3600'000;

class TimerTest : public testing::Test {
protected:
    void passHour() {
        host::shiftClocks(0s, 1h);
        m_queue.processEvents();
    }

    ev::RunnableQueue m_queue;
    int m_fired = 0;
    std::unique_ptr<ev::Timer> m_timer = std::make_unique<ev::Timer>(m_queue, hour);
    signals::has_slots m_slots;
};

TEST_F(TimerTest, RepeatsUntilStopped) {
    m_timer->eventFired.connect(&m_slots, [&] { ++m_fired; });
    passHour();
    EXPECT_EQ(m_fired, 0);
    m_timer->start();
    passHour();
    passHour();
    EXPECT_EQ(m_fired, 2);
    m_timer->stop();
    passHour();
    EXPECT_EQ(m_fired, 2);
    EXPECT_EQ(m_queue.msUntilNextDelayed(), -1);
}

TEST_F(TimerTest, TellsASlotOfSeveralTimersWhichOneItIs) {
    ev::Timer other(m_queue, hour, true);
    std::vector<ev::Timer*> fired;
    for (ev::Timer* timer : {m_timer.get(), &other}) {
        timer->eventTimerFired.connect(&m_slots, [&](ev::Timer* which) {
            fired.push_back(which);
            if (which == m_timer.get())
                m_timer.reset();
        });
        timer->eventFired.connect(&m_slots, [&] { ++m_fired; });
        EXPECT_FALSE(timer->isPending());
        timer->start();
        EXPECT_TRUE(timer->isPending());
    }
    const ev::Timer* const first = m_timer.get();
    passHour();
    EXPECT_THAT(fired, testing::ElementsAre(first, &other));
    EXPECT_EQ(m_fired, 1) << "the first was destroyed before";
    EXPECT_FALSE(other.isPending());
}

TEST_F(TimerTest, SingleShotFiresOncePerStart) {
    m_timer->eventFired.connect(&m_slots, [&] { ++m_fired; });
    m_timer->setSingleShot(true);
    for (int start = 1; start <= 2; ++start) {
        m_timer->start();
        passHour();
        passHour();
        EXPECT_EQ(m_fired, start);
    }
}

TEST_F(TimerTest, SingleShotMayBeStartedByItsSlot) {
    m_timer->eventFired.connect(&m_slots, [&] {
        ++m_fired;
        m_timer->start();
    });
    m_timer->setSingleShot(true);
    m_timer->start();
    for (int i = 0; i < 3; ++i)
        passHour();
    EXPECT_EQ(m_fired, 3);
}

TEST_F(TimerTest, RestartCountsFromNow) {
    m_timer->eventFired.connect(&m_slots, [&] { ++m_fired; });
    m_timer->start();
    for (int i = 0; i < 3; ++i) {
        m_timer->restart(hour + hour / 2);
        passHour();
    }
    EXPECT_EQ(m_fired, 0);
    passHour();
    EXPECT_EQ(m_fired, 1);
}

TEST_F(TimerTest, SlotMayRestartStopOrDestroyIt) {
    const struct {
        const char* what;
        std::function<void()> slot;
        int firedAfterThreeHours;
    } cases[] = {
        {"restart", [&] { m_timer->restart(2 * hour); }, 2},
        {"stop", [&] { m_timer->stop(); }, 1},
        {"destroy", [&] { m_timer.reset(); }, 1},
    };
    for (const auto& [what, slot, expected] : cases) {
        m_fired = 0;
        m_timer = std::make_unique<ev::Timer>(m_queue, hour);
        m_timer->eventFired.connect(&m_slots, [&] {
            ++m_fired;
            slot();
        });
        m_timer->start();
        for (int i = 0; i < 3; ++i)
            passHour();
        EXPECT_EQ(m_fired, expected) << what;
    }
}

TEST_F(TimerTest, GoesOnAfterASlotThatThrows) {
    m_timer->eventFired.connect(&m_slots, [&] {
        ++m_fired;
        throw std::runtime_error("broken");
    });
    m_timer->start();
    EXPECT_THROW(passHour(), std::runtime_error);
    EXPECT_THROW(passHour(), std::runtime_error);
    EXPECT_EQ(m_fired, 2);
}

TEST_F(TimerTest, LogsItsNameWhenItFires) {
    const tavlo::Capture log(tavlo::Category::UTIL);
    m_timer->setName("check-in");
    m_timer->start();
    passHour();
    EXPECT_TRUE(log.contains("Firing timer [check-in] located at pointer ["));
}

TEST_F(TimerTest, MayOutliveItsQueue) {
    auto queue = std::make_unique<ev::RunnableQueue>();
    ev::Timer timer(*queue);
    timer.start();
    queue.reset();
    timer.restart(1);
    timer.stop();
}

TEST(Timer, StormOfOwnersThatDieWhileTheirTimersFire) {
    class Owner {
    public:
        explicit Owner(ev::Queue& queue) : m_timer(queue) {
            m_timer.eventFired.connect(&m_slots,
                                       [this] { m_ticks = std::make_unique<int>(*m_ticks + 1); });
            m_timer.restart(1);
        }

    private:
        std::unique_ptr<int> m_ticks = std::make_unique<int>(0);
        ev::Timer m_timer;
        signals::has_slots m_slots;
    };

    TestContext context;
    std::vector<std::unique_ptr<CThread>> threads;
    for (int i = 0; i < 4; ++i) {
        threads.push_back(std::make_unique<CThread>());
        threads.back()->start([&] {
            for (int round = 0; round < 500; ++round) {
                const Owner owner(context);
                host::shiftClocks(0s, 2ms);
                if (round % 2)
                    context.settle();
            }
        });
    }
    for (const auto& thread : threads)
        thread->wait();
}

}  // namespace
