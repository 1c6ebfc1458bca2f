#pragma once

#include <QBasicTimer>
#include <QObject>

#include "runtime/event_queue.h"

namespace ev {

// The queue of a thread that runs a Qt event loop: that of the thread which makes it. The
// application has one:
//
//     HarlApplication application;
//     ev::Context context(application.queue());
//     return application.exec();
//
// Events and timers also come while a dialog runs a loop of its own. An ExitException ends all
// loops of the thread with its code; any other exception goes on to the application object.
class QueueQt : public QObject, public Queue {
public:
    explicit QueueQt(QObject* parent = nullptr) : QObject(parent) {}
    ~QueueQt() override { retire(); }

    void enqueue(Task run) override;
    bool isProcessingThread() const override;

protected:
    void scheduleDelayedCallback(int64_t milliseconds) override;

    void customEvent(QEvent* event) override;
    void timerEvent(QTimerEvent* event) override;

private:
    void arm();
    template <class Call>
    void runUntilExit(const char* where, Call&& call);

    QBasicTimer m_timer;  // for the earliest delayed call
};

}  // namespace ev
