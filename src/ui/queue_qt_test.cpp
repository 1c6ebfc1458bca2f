#include "ui/queue_qt.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <QCoreApplication>
#include <future>
#include <thread>

#include "host/clock.h"
#include "log/config.h"
#include "runtime/context.h"

using namespace std::chrono_literals;
using testing::ElementsAre;

namespace {

class QueueQtTest : public testing::Test {
protected:
    void exitLater(int code) {
        m_queue.enqueue([code] { throw ev::ExitException(code, "enough"); });
    }

    int m_count = 1;
    char m_name[5] = "test";
    char* m_arguments[2] = {m_name, nullptr};
    QCoreApplication m_application{m_count, m_arguments};
    ev::QueueQt m_queue;
    ev::Context m_context{m_queue};
    std::vector<int> m_seen;
};

TEST_F(QueueQtTest, runsWhatAnyThreadPostsOnItsOwn) {
    bool wasOwn = true;
    std::thread([&] {
        wasOwn = m_queue.isProcessingThread();
        m_queue.enqueue([&] { m_seen.push_back(m_queue.isProcessingThread() ? 1 : 0); });
        m_queue.postDelayed([&] { exitLater(7); }, 20);
    }).join();
    m_queue.enqueue([&] { m_seen.push_back(2); });
    EXPECT_TRUE(m_seen.empty());
    EXPECT_FALSE(wasOwn);

    const tavlo::Capture log(tavlo::Category::UTIL);
    EXPECT_EQ(m_application.exec(), 7);
    EXPECT_THAT(m_seen, ElementsAre(1, 2));
    EXPECT_TRUE(log.contains("ExitException caught -- 7 -- enough"));
}

// Each call starts another Qt timer. If old ones went on, they would become more and more.
TEST_F(QueueQtTest, wakesUpOnlyForWhatIsDue) {
    class Wakings : public QObject {
    public:
        bool eventFilter(QObject*, QEvent* event) override {
            count += event->type() == QEvent::Timer;
            return false;
        }
        int count = 0;
    } wakings;
    m_queue.installEventFilter(&wakings);

    const auto slow = m_context.createTimer();
    const auto fast = m_context.createTimer();
    signals::has_slots slots;
    int fired = 0;
    fast->eventFired.connect(&slots, [&] {
        if (++fired == 50)
            exitLater(0);
    });
    slow->restart(60'000);
    fast->restart(2);
    m_application.exec();
    EXPECT_LE(wakings.count, 60);
}

TEST_F(QueueQtTest, timersGoOnWhileOneShowsADialog) {
    m_queue.postDelayed(
        [&] {
            QEventLoop dialog;
            m_queue.postDelayed([&] { dialog.exit(5); }, 40);
            m_seen.push_back(dialog.exec());
            exitLater(0);
        },
        1);
    m_queue.postDelayed([&] { m_seen.push_back(1); }, 20);
    m_application.exec();
    EXPECT_THAT(m_seen, ElementsAre(1, 5));
}

TEST_F(QueueQtTest, timerFollowsTheClocksOfTheProgram) {
    m_queue.postDelayed([] { throw ev::ExitException(3, "an hour later"); }, 3600'000);
    m_queue.enqueue([] { host::shiftClocks(0s, 1h); });
    const tavlo::Capture log(tavlo::Category::UTIL);
    EXPECT_EQ(m_application.exec(), 3);
    EXPECT_TRUE(log.contains("ExitException caught in timerEvent -- 3 -- an hour later"));
}

}  // namespace
