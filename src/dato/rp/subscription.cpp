/*
 * Ends a subscription at most once, whichever side does it first, and passes arriving events to
 * its handler. The shared Receiver may outlast the Subscription during a delivery, and reaches
 * back to it only from within the gate.
 */
#include "dato/rp/subscription.h"

#include "dato/io/log_stream.h"
#include "dato/rp/client.h"
#include "runtime/call_delegate.h"

namespace dato::rp {

Subscription::Subscription(std::shared_ptr<Stake<Client>> stake, const std::string& name,
                           Handler handler, const CallDelegator* delegator)
    : m_stake(std::move(stake)) {
    static std::atomic<uint32_t> lastSerialNum = 0;
    m_receiver->subscription = this;
    m_receiver->name = name;
    m_receiver->handler = std::move(handler);
    m_receiver->delegator = delegator ? delegator->handle() : nullptr;
    m_receiver->serialNum = ++lastSerialNum;
}

void Subscription::unsubscribe() {
    const auto receiver = m_receiver;  // a slot may destroy this subscription
    end(UnsubscribeReason::ClientRequest);
    receiver->gate.close();
}

void Subscription::end(UnsubscribeReason reason) {
    // When both sides end it at once, only one gets past this.
    if (m_receiver->hasEnded.exchange(true))
        return;
    {
        const std::lock_guard lock(m_stake->mutex);
        if (m_stake->owner)
            m_stake->owner->unsubscribe(*m_receiver, reason);
    }
    // Emitted without the mutex, as slots are foreign code. One may destroy this subscription, so
    // nothing of it is touched afterwards.
    eventUnsubscribed.emit(this, reason);
}

void Subscription::Receiver::deliver(const std::string& args) {
    if (delegator)
        deferCall<const std::string&>(*delegator, shared_from_this(), args);
    else
        call(args);
}

bool Subscription::Receiver::call(const std::string& args) {
    const Gate::Visit visit(gate);
    // A delegated call may have been queued before the end, so this is checked when it runs.
    if (!visit || hasEnded)
        return false;
    try {
        handler(args);
    } catch (const std::exception& error) {
        DATO_LOG(Calls, Error) << "dato::rp::Client -- ignoring exception thrown from handler for "
                               << name << " -- " << error.what();
    }
    return true;
}

void Subscription::Receiver::end(UnsubscribeReason reason) {
    const Gate::Visit visit(gate);
    if (visit)
        subscription->end(reason);
}

}  // namespace dato::rp
