#pragma once

#include <functional>
#include <memory>
#include <type_traits>
#include <utility>
#include <vector>

#include "agent/remote/names.h"
#include "dato/rp/call.h"

namespace harlen::remote {

// The other end of an Offer: what another process sees of the service.
//
//     const dato::rp::Call<void()> m_requestSendStats = m_mirror.function(names::requestSendStats);
//
//     m_mirror.event(names::farewell, eventFarewell);
//
// Handlers run on the thread of the client's context, and that is where a mirror and all that has
// one is made and destroyed. They end with the mirror, so it is a late member. To hear of
// something takes a call to the service; throws what dato::rp::Client::subscribe() throws.
class Mirror {
    template <class... Values>
    using Handler = std::type_identity_t<std::function<void(const Values&...)>>;

public:
    explicit Mirror(dato::rp::Client& client) : m_client(client) {}

    template <class Signature>
    dato::rp::Call<Signature> function(const Function<Signature>& name) const {
        return {m_client, name.toString()};
    }

    template <class... Values>
    void event(const Event<Values...>& name, Handler<Values...> handler) {
        subscribe<Values...>(name, std::move(handler), false);
    }
    template <class... Values>
    void event(const Event<Values...>& name, signals::signal<Values...>& target) {
        event(name, [&target](const Values&... values) { target.emit(values...); });
    }

    // The handler gets the present value soon, and then each new one.
    template <class... Values>
    void value(const Value<Values...>& name, Handler<Values...> handler) {
        subscribe<Values...>(name, std::move(handler), true);
    }

private:
    template <class... Values>
    void subscribe(const Name& name, Handler<Values...> handler, bool fetchLast) {
        m_subscriptions.push_back(
            m_client.subscribe(name.toString(), std::move(handler), nullptr, fetchLast));
    }

    dato::rp::Client& m_client;
    std::vector<std::unique_ptr<dato::rp::Subscription>> m_subscriptions;
};

}  // namespace harlen::remote
