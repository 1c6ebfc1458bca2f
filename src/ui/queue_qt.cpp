#include "ui/queue_qt.h"

#include <QCoreApplication>
#include <QThread>
#include <atomic>
#include <cassert>
#include <utility>

#include "log/log.h"

namespace ev {

namespace {

// Qt destroys it with the queue when it comes too late.
class TaskEvent : public QEvent {
public:
    explicit TaskEvent(Task task) : QEvent(QEvent::User), m_task(std::move(task)) {
        m_isComplete = true;
    }

    Task& task() {
        // Always true, but ThreadSanitizer doesn't see Qt's own locks between the two threads.
        assert(m_isComplete);
        return m_task;
    }

private:
    Task m_task;
    std::atomic<bool> m_isComplete = false;
};

}  // namespace

void QueueQt::enqueue(Task run) {
    QCoreApplication::postEvent(this, new TaskEvent(std::move(run)));
}

bool QueueQt::isProcessingThread() const {
    return thread() == QThread::currentThread();
}

void QueueQt::scheduleDelayedCallback(int64_t) {
    if (isProcessingThread())
        arm();
    else
        enqueue([this] { arm(); });
}

void QueueQt::arm() {
    const std::chrono::milliseconds delay(msUntilNextDelayed());
    if (delay.count() < 0)
        m_timer.stop();
    else  // one more, as a timer that comes too early finds nothing to do
        m_timer.start(int(host::Waiting({delay}).slice().count()) + 1, Qt::PreciseTimer, this);
}

void QueueQt::customEvent(QEvent* event) {
    runUntilExit("", static_cast<TaskEvent*>(event)->task());
}

void QueueQt::timerEvent(QTimerEvent*) {
    m_timer.stop();
    // Not when the calls have returned: one may show a dialog, and the others can't wait for that.
    enqueue([this] { arm(); });
    runUntilExit(" in timerEvent", [this] { runDelayedEvents(); });
}

template <class Call>
void QueueQt::runUntilExit(const char* where, Call&& call) {
    try {
        call();
    } catch (const ExitException& exit) {
        LOG(UTIL, NOTICE) << "ExitException caught" << where << " -- " << exit.code() << " -- "
                          << exit.text();
        thread()->exit(exit.code());
    }
}

}  // namespace ev
