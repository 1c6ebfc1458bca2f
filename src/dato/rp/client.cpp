#include "dato/rp/client.h"

#include <algorithm>
#include <limits>
#include <stdexcept>

#include "dato/io/log_stream.h"

namespace dato::rp {

using detail::InvokeBind;
using detail::InvokeBindResponse;
using detail::SubscribeResult;

namespace {

InvokeBind requestFor(const std::string& bindName, std::string args, bool wantResponse,
                      bool isSecret, const std::string& objectId) {
    DATO_LOG(Calls, Debug) << "dato::rp::Client -- invoking bind [" << bindName << "]";
    InvokeBind request;
    request.bindName.set(bindName);
    request.args.set(std::move(args));
    request.wantResponse.set(wantResponse);
    request.isSecret = isSecret;
    if (!objectId.empty())
        request.objectId.set(objectId);
    return request;
}

std::string resultOf(const InvokeBindResponse& response, const std::string& bindName) {
    using Result = InvokeBindResponse::Result;
    const std::string& text = *response.returnValue;
    switch (*response.result) {
        case Result::Success:
            return text;
        case Result::NoSuchObject:
            throw NoSuchObject("no such remote object");
        case Result::MissingObjectId:
            throw MissingObjectId("the object id was required but missing");
        case Result::NoSuchBind:
            throw NoSuchBind("no such remote binding found with name [" + bindName + "]");
        case Result::IncorrectArguments:
            throw IncorrectArguments("incorrect arguments given for [" + bindName + "] -- " + text);
        case Result::Denied:
            throw CallDenied("denied -- " + text);
        case Result::Exception:
            throw Exception("remote binding threw an exception -- " + text);
    }
    throw std::runtime_error("internal error -- unhandled response code [" +
                             std::to_string(int(*response.result)));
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
        const Receiver first = m_subscriptions.begin()->second;
        unsubscribe(*first, UnsubscribeReason::ClientRequest);
    }
    m_stake->owner = nullptr;
}

std::string Client::invoke(const std::string& bindName, std::string args, host::Wait wait,
                           bool isSecret, const std::string& objectId) {
    // Without a limit the longest time there is: the number is negative then.
    const int timeoutMs =
        int(std::min<uint64_t>(wait.limit.count(), std::numeric_limits<int>::max()));
    InvokeBind request = requestFor(bindName, std::move(args), true, isSecret, objectId);
    request.timeout_ms.set(timeoutMs);

    const auto answer = m_transport.sendMessage(request, wait);
    if (!answer)
        throw CallTimeout("timed out waiting for synchronous response (" +
                          std::to_string(timeoutMs) + ")");
    const auto* response = dynamic_cast<const InvokeBindResponse*>(answer.get());
    if (!response)
        throw std::runtime_error(
            "internal error -- received response for binding invokation is of uncorrect type");
    return resultOf(*response, bindName);
}

void Client::post(const std::string& bindName, std::string args, bool isSecret,
                  const std::string& objectId) {
    m_transport.postMessage(requestFor(bindName, std::move(args), false, isSecret, objectId));
}

std::unique_ptr<Subscription> Client::addSubscription(const std::string& name,
                                                      Subscription::Handler handler,
                                                      const CallDelegator* delegator,
                                                      bool fetchLast) {
    std::unique_ptr<Subscription> subscription(
        new Subscription(m_stake, name, std::move(handler), delegator));
    const Subscription::Receiver& receiver = *subscription->m_receiver;

    const std::lock_guard lock(m_stake->mutex);
    const bool isFirst = !m_subscriptions.contains(name);
    const auto entry = m_subscriptions.emplace(name, subscription->m_receiver);
    if (!isFirst) {
        DATO_LOG(Calls, Debug) << "dato::rp::Client -- secondarily subscribing to [" << name << "]";
        if (fetchLast)
            post("__pubsub_fetch_last", ar::archiveToString(name, receiver.serialNum));
        return subscription;
    }

    DATO_LOG(Calls, Debug) << "dato::rp::Client -- subscribing to [" << name << "]";
    try {
        subscribeAtServer(receiver, fetchLast);
    } catch (const CallTimeout& timeout) {
        // The server may still come to it, so the end of the subscription is told.
        throw SubscribeTimeout(timeout.what());
    } catch (...) {
        m_subscriptions.erase(entry);
        throw;
    }
    return subscription;
}

void Client::subscribeAtServer(const Subscription::Receiver& receiver, bool fetchLast) {
    const std::string& name = receiver.name;
    const std::string result =
        invoke("__pubsub_subscribe", ar::archiveToString(name, receiver.serialNum, fetchLast),
               defaultWait);
    switch (ar::unarchiveFromString<SubscribeResult>(result)) {
        case SubscribeResult::InternalError:
            throw SubscribeFailure("internal error subscribing to event with name: " + name);
        case SubscribeResult::NoSuchPublish:
            throw NoSuchPublish("no published event exists with name: " + name);
        case SubscribeResult::Denied:
            throw SubscribeDenied("authorization denied subscribing to event with name: " + name);
        case SubscribeResult::Subscribed:
            break;
    }
}

void Client::unsubscribe(const Subscription::Receiver& receiver, UnsubscribeReason reason) {
    const std::string name = receiver.name;
    const auto [begin, end] = m_subscriptions.equal_range(name);
    const auto entry =
        std::find_if(begin, end, [&](const auto& item) { return item.second.get() == &receiver; });
    if (entry == end)
        return;
    m_subscriptions.erase(entry);

    if (reason != UnsubscribeReason::ClientRequest) {
        DATO_LOG(Calls, Debug) << "dato::rp::Client -- server instructed unsubscribing from ["
                               << name << "]";
    } else if (m_subscriptions.contains(name)) {
        DATO_LOG(Calls, Debug) << "dato::rp::Client -- secondarily unsubscribing from [" << name
                               << "]";
    } else {
        DATO_LOG(Calls, Debug) << "dato::rp::Client -- unsubscribing from [" << name << "]";
        try {
            post("__pubsub_unsubscribe", ar::archiveToString(name));
        } catch (const std::exception& error) {
            DATO_LOG(Calls, Debug)
                << "dato::rp::Client -- exception while unsubscribing from server -- "
                << error.what();
        }
    }
}

void Client::onMessage(const io::Message& message) {
    if (const auto* event = dynamic_cast<const detail::SubscriptionNotify*>(&message)) {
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

std::vector<Client::Receiver> Client::findReceivers(const std::string& name) const {
    const std::lock_guard lock(m_stake->mutex);
    const auto [begin, end] = m_subscriptions.equal_range(name);
    std::vector<Receiver> receivers;
    std::transform(begin, end, std::back_inserter(receivers),
                   [](const auto& entry) { return entry.second; });
    return receivers;
}

}  // namespace dato::rp
