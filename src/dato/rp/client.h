#pragma once

#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "dato/io/transport_client_ipc.h"
#include "dato/rp/arguments.h"
#include "dato/rp/failures.h"
#include "dato/rp/messages.h"
#include "dato/rp/stake.h"
#include "dato/rp/subscription.h"
#include "runtime/signals.h"

namespace dato::rp {

// Reaches the functions and events of a Server in another process. To call a function make a
// rp::Call of it. A transport serves one client, whose subscriptions end with the connection.
//
//     m_greeted = client.subscribe("greeted", [this](const std::string& name) { ... });
class Client {
public:
    static constexpr host::Wait defaultWait{std::chrono::seconds(15)};

    explicit Client(TransportClientIPC& transport);
    ~Client();
    Client(const Client&) = delete;
    Client& operator=(const Client&) = delete;

    // Has the handler called with the values of each event, on the delegator's thread or, without
    // one, on that of the transport's context. With `fetchLast` it first gets the latest event, if
    // there was one. Throws a SubscribeFailure, or what a call throws.
    template <class Handler>
    std::unique_ptr<Subscription> subscribe(const std::string& name, Handler handler,
                                            const CallDelegator* delegator = nullptr,
                                            bool fetchLast = false) {
        return addSubscription(name, makeHandler(std::function(std::move(handler))), delegator,
                               fetchLast);
    }

private:
    friend class BoundCall;
    friend class Subscription;

    using Receiver = std::shared_ptr<Subscription::Receiver>;

    template <class... Parameters>
    static Subscription::Handler makeHandler(std::function<void(Parameters...)> function) {
        return [function = std::move(function)](const std::string& args) {
            ar::Unarchiver in(args);
            detail::callWith(function, in);
        };
    }

    std::unique_ptr<Subscription> addSubscription(const std::string& name,
                                                  Subscription::Handler handler,
                                                  const CallDelegator* delegator, bool fetchLast);
    void unsubscribe(const Subscription::Receiver& receiver, UnsubscribeReason reason);

    void onMessage(const io::Message& message);
    std::vector<Receiver> findReceivers(const std::string& name) const;

    TransportClientIPC& m_transport;
    const std::shared_ptr<Stake<Client>> m_stake;
    std::vector<Receiver> m_subscriptions;
    signals::has_slots m_slots;
};

}  // namespace dato::rp
