#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "dato/rp/messages.h"
#include "dato/rp/stake.h"
#include "runtime/call_delegator.h"
#include "runtime/gate.h"
#include "runtime/signals.h"

namespace dato::rp {

class Client;

// Keeps a handler subscribed, see Client::subscribe(). Once it is destroyed, on whatever thread,
// the handler doesn't run any more. May outlive the client.
class Subscription {
public:
    ~Subscription() { unsubscribe(); }
    Subscription(const Subscription&) = delete;
    Subscription& operator=(const Subscription&) = delete;

    void unsubscribe();

    // Once, whoever ended it. The service does so when it withdraws the event.
    signals::signal<Subscription*, UnsubscribeReason> eventUnsubscribed;

private:
    friend class Client;

    using Handler = std::function<void(const std::string& args)>;

    // What the client delivers to. Lasts as long as a delivery needs it.
    struct Receiver : std::enable_shared_from_this<Receiver> {
        void deliver(const std::string& args);
        bool call(const std::string& args);
        void end(UnsubscribeReason reason);

        Subscription* subscription;  // only for whoever is in the gate
        std::string name;
        Handler handler;
        std::shared_ptr<CallDelegator::Handle> delegator;  // none: on the transport's context
        uint32_t serialNum;
        std::atomic<bool> hasEnded = false;
        Gate gate;
    };

    Subscription(std::shared_ptr<Stake<Client>> stake, const std::string& name, Handler handler,
                 const CallDelegator* delegator);

    void end(UnsubscribeReason reason);

    const std::shared_ptr<Stake<Client>> m_stake;
    const std::shared_ptr<Receiver> m_receiver = std::make_shared<Receiver>();
};

}  // namespace dato::rp
