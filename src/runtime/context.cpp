/*
 * Carries calls to a queue's thread through a handle that may outlive both the delegator and the
 * queue. Two gates guard the way: the delegator's own, closed by its destructor, and the one in
 * the queue's link. A call passes the delegator's gate twice, when it is handed in and when it
 * runs.
 */
#include "runtime/context.h"

#include <utility>

#include "log/log.h"

namespace ev {

class CallDelegator::QueueHandle : public Handle, public std::enable_shared_from_this<QueueHandle> {
public:
    explicit QueueHandle(Queue& queue) : m_queue(queue.link()) {}

    bool isSameThread() const override {
        const Gate::Visit delegator(m_gate);
        const Gate::Visit queue(m_queue->gate);
        return delegator && queue && m_queue->queue.isProcessingThread();
    }

    bool defer(Task call) override {
        const Gate::Visit delegator(m_gate);
        const Gate::Visit queue(m_queue->gate);
        if (!delegator || !queue) {
            logDropped();
            return false;
        }
        // The event holds the handle, so the gate still exists when the delegator is gone. The
        // visit lasts as long as the call, which makes close() wait for it.
        m_queue->queue.enqueue([self = shared_from_this(), call = std::move(call)]() mutable {
            if (const Gate::Visit visit{self->m_gate})
                call();
            else
                logDropped();
        });
        return true;
    }

    void close() { m_gate.close(); }

private:
    static void logDropped() {
        LOG(UTIL, WARNING) << "ignoring delegated invokation -- CallDelegator has been destroyed";
    }

    mutable Gate m_gate;
    const std::shared_ptr<Queue::Link> m_queue;
};

CallDelegator::CallDelegator(Queue& queue) : m_handle(std::make_shared<QueueHandle>(queue)) {}

CallDelegator::~CallDelegator() {
    m_handle->close();
}

std::shared_ptr<::CallDelegator::Handle> CallDelegator::handle() const {
    return m_handle;
}

}  // namespace ev
