/*
 * Turns what a server sends into calls of the handlers subscribed to it. addSubscription() lists a
 * receiver and asks the server only for the first one of a name; later ones share the server's
 * entry. onMessage() spreads each arriving event over the listed receivers, and unsubscribe()
 * takes them off again. The stake's mutex guards the list, and methods that hold it call others
 * that take it, so it has to be recursive.
 */
#include "dato/rp/client.h"

#include <algorithm>
#include <iterator>

#include "dato/io/log_stream.h"
#include "dato/rp/call.h"

namespace dato::rp {

namespace {

// The server answers with a result and not an exception, so it becomes one here. The types thrown
// by the switch are all a SubscribeFailure; the call itself may throw others, such as CallTimeout.
void subscribeAtServer(Client& client, const std::string& name, uint32_t serialNum,
                       bool fetchLast) {
    using Result = detail::SubscribeResult;
    const Call<Result(std::string, uint32_t, bool)> subscribe(client, "__pubsub_subscribe");
    switch (subscribe(name, serialNum, fetchLast)) {
        case Result::InternalError:
            throw SubscribeFailure("internal error subscribing to event with name: " + name);
        case Result::NoSuchPublish:
            throw NoSuchPublish("no published event exists with name: " + name);
        case Result::Denied:
            throw SubscribeDenied("authorization denied subscribing to event with name: " + name);
        case Result::Subscribed:
            break;
    }
}

}  // namespace

Client::Client(TransportClientIPC& transport)
    : m_transport(transport), m_stake(std::make_shared<Stake<Client>>(*this)) {
    detail::registerMessages();
    transport.eventMessageReceived.connect(&m_slots,
                                           [this](const auto& message) { onMessage(message); });
}

Client::~Client() {
    m_slots.disconnect_all();
    const std::lock_guard lock(m_stake->mutex);
    while (!m_subscriptions.empty()) {
        // unsubscribe() erases this entry, which is what ends the loop. The copy keeps the
        // receiver alive until it returns.
        const Receiver first = m_subscriptions.front();
        unsubscribe(*first, UnsubscribeReason::ClientRequest);
    }
    m_stake->owner = nullptr;
}

std::unique_ptr<Subscription> Client::addSubscription(const std::string& name,
                                                      Subscription::Handler handler,
                                                      const CallDelegator* delegator,
                                                      bool fetchLast) {
    std::unique_ptr<Subscription> subscription(
        new Subscription(m_stake, name, std::move(handler), delegator));
    const Subscription::Receiver& receiver = *subscription->m_receiver;

    const std::lock_guard lock(m_stake->mutex);
    // Asked before the new receiver is listed, or it would find itself. The mutex stays held until
    // the server has answered, so two threads can't both be first for a name.
    const bool isFirst = findReceivers(name).empty();
    // Listed before the call, since with `fetchLast` the server sends the last event before it
    // answers.
    m_subscriptions.push_back(subscription->m_receiver);
    if (!isFirst) {
        DATO_LOG(Calls, Debug) << "dato::rp::Client -- secondarily subscribing to [" << name << "]";
        if (fetchLast)
            Call<void(std::string, uint32_t)>(*this, "__pubsub_fetch_last")
                .post(name, receiver.serialNum);
        return subscription;
    }

    DATO_LOG(Calls, Debug) << "dato::rp::Client -- subscribing to [" << name << "]";
    try {
        subscribeAtServer(*this, name, receiver.serialNum, fetchLast);
    } catch (const CallTimeout& timeout) {
        // The server may still come to it, so the end of the subscription is told.
        throw SubscribeTimeout(timeout.what());
    } catch (...) {
        // With the receiver off the list, a later unsubscribe() for it finds nothing and posts
        // nothing.
        std::erase(m_subscriptions, subscription->m_receiver);
        throw;
    }
    return subscription;
}

void Client::unsubscribe(const Subscription::Receiver& receiver, UnsubscribeReason reason) {
    const std::string name = receiver.name;
    if (std::erase_if(m_subscriptions,
                      [&](const Receiver& each) { return each.get() == &receiver; }) == 0)
        return;

    // The server keeps one entry per connection and name. Of two subscriptions to "steady",
    // dropping the first stays local and dropping the second posts. An end that came from the
    // server isn't reported back to it.
    if (reason != UnsubscribeReason::ClientRequest) {
        DATO_LOG(Calls, Debug) << "dato::rp::Client -- server instructed unsubscribing from ["
                               << name << "]";
    } else if (!findReceivers(name).empty()) {
        DATO_LOG(Calls, Debug) << "dato::rp::Client -- secondarily unsubscribing from [" << name
                               << "]";
    } else {
        DATO_LOG(Calls, Debug) << "dato::rp::Client -- unsubscribing from [" << name << "]";
        try {
            // ~Client() comes through here, and an exception that left a destructor would end the
            // program.
            Call<void(std::string)>(*this, "__pubsub_unsubscribe").post(name);
        } catch (const std::exception& error) {
            DATO_LOG(Calls, Debug)
                << "dato::rp::Client -- exception while unsubscribing from server -- "
                << error.what();
        }
    }
}

void Client::onMessage(const io::Message& message) {
    if (const auto* event = dynamic_cast<const detail::SubscriptionNotify*>(&message)) {
        // With a serial number, say 7, an event is only for the receiver numbered 7. So a last
        // event reaches just the subscription that asked for it.
        for (const Receiver& receiver : findReceivers(*event->name)) {
            if (!event->subscriptionSerialNum.isSet() ||
                *event->subscriptionSerialNum == receiver->serialNum)
                receiver->deliver(*event->args);
        }
    } else if (const auto* end = dynamic_cast<const detail::Unsubscribed*>(&message)) {
        for (const Receiver& receiver : findReceivers(*end->name))
            receiver->end(*end->reason);
    } else if (dynamic_cast<const detail::Message*>(&message)) {
        DATO_LOG(Calls, Error) << "unhandled message type in dato::rp::Client: "
                               << message.metaClass().classId();
    }
}

// The result shares ownership of the receivers, so onMessage() can call them without the mutex,
// even if a handler changes the list meanwhile.
std::vector<Client::Receiver> Client::findReceivers(const std::string& name) const {
    const std::lock_guard lock(m_stake->mutex);
    std::vector<Receiver> receivers;
    std::ranges::copy_if(m_subscriptions, std::back_inserter(receivers),
                         [&](const Receiver& each) { return each->name == name; });
    return receivers;
}

}  // namespace dato::rp
