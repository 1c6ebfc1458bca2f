#pragma once

#include <memory>
#include <string>
#include <utility>

#include "agent/remote/names.h"
#include "dato/rp/client.h"
#include "log/log.h"

namespace harlen::remote {

// Follows a state of the service. It shows the initial value until its thread's queue runs, and the
// last one when the service has gone. Like a Mirror it lives on the thread of the client's context.
template <class T>
class ProxiedState : public StateBase<T> {
public:
    ProxiedState(dato::rp::Client& client, const State<T>& name, T initial)
        : StateBase<T>(name.stateName(), std::move(initial)),
          m_event(name.toString()),
          m_subscription(client.subscribe(
              m_event, [this](const T& value, const std::string& text) { onNotified(value, text); },
              nullptr, true)) {
        m_subscription->eventUnsubscribed.connect(
            &m_slots, [this](auto*, dato::rp::UnsubscribeReason reason) {
                LOG(NONE, NOTICE) << "unsubscribe: [" << m_event << "] reason: " << int(reason);
            });
    }

    bool isKnown() const override { return m_isKnown; }

protected:
    const char* kind() const override { return "rpc-proxy"; }

private:
    void onNotified(const T& value, const std::string& text) {
        LOG(NONE, DBG1) << "notified: [" << m_event << "] value: [" << loggedValue(value)
                        << "] reason: [" << text << "]";
        m_isKnown = true;
        this->change(value, text);
    }

    const std::string m_event;
    bool m_isKnown = false;
    const std::unique_ptr<dato::rp::Subscription> m_subscription;
    signals::has_slots m_slots;  // the last member: its own end isn't worth a line
};

}  // namespace harlen::remote
