#include "runtime/async.h"

#include <atomic>
#include <cstdint>
#include <cstdio>
#include <utility>

#include "log/log.h"
#include "runtime/thread.h"

namespace ev {
namespace {

std::string threadName(const std::string& name, const void* object) {
    if (!name.empty())
        return name;
    char text[sizeof "Async_0xffff"];
    std::snprintf(text, sizeof text, "Async_0x%x",
                  static_cast<unsigned>(reinterpret_cast<uintptr_t>(object) & 0xffff));
    return text;
}

}  // namespace

class AsyncCall::Worker {
public:
    Worker(ContextInterface& context, std::function<Task()> run, Task timedOut,
           std::chrono::milliseconds timeout, const std::string& name)
        : m_name(threadName(name, this)),
          m_delegator(context.createCallDelegator()),
          m_timedOut(std::move(timedOut)) {
        if (timeout.count() != 0) {
            m_timeout = context.createTimer();
            m_timeout->eventFired.connect(&m_slots, [this] {
                if (leaveThread())
                    m_delegator->defer(std::move(m_timedOut));
            });
            m_timeout->setName("Async::Timeout::" + name);
            m_timeout->setSingleShot(true);
            m_timeout->restart(timeout.count());
        }
        m_thread.start(m_name,
                       [run = std::move(run), done = m_done, delegator = m_delegator->handle()] {
                           Task deliver = run();
                           if (!done->exchange(true))
                               delegator->defer(std::move(deliver));
                       });
    }
    ~Worker() { leaveThread(); }

    // False when there is a result already.
    bool leaveThread() {
        if (m_done->exchange(true))
            return false;
        LOG(UTIL, DBG1) << "ev::Async -- cancelling thread and orphaning: " << m_name;
        m_thread.requestStop();
        m_thread.abandon();
        return true;
    }

    void waitForThread() {
        if (m_done->exchange(true))
            return;
        LOG(UTIL, DBG1) << "ev::Async -- cancelling thread and waiting: " << m_name;
        m_thread.requestStop();
        m_thread.wait();
    }

    bool isDone() const { return *m_done; }

private:
    const std::string m_name;
    // Whoever sets it decides how the call ends.
    const std::shared_ptr<std::atomic<bool>> m_done = std::make_shared<std::atomic<bool>>(false);
    std::unique_ptr<::CallDelegator> m_delegator;
    Task m_timedOut;
    signals::has_slots m_slots;
    std::unique_ptr<Timer> m_timeout;
    CThread m_thread;
};

AsyncCall::AsyncCall(ContextInterface& context, std::function<Task()> run, Task timedOut,
                     std::chrono::milliseconds timeout, std::string name)
    : m_worker(std::make_unique<Worker>(context, std::move(run), std::move(timedOut), timeout,
                                        std::move(name))) {}

AsyncCall::~AsyncCall() = default;

void AsyncCall::cancel() {
    m_worker.reset();
}

void AsyncCall::cancelAndWait() {
    if (m_worker)
        m_worker->waitForThread();
    m_worker.reset();
}

bool AsyncCall::isDone() const {
    return !m_worker || m_worker->isDone();
}

}  // namespace ev
