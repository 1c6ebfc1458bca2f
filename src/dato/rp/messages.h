/*
 * Defines the messages and results that carry calls, events and the ends of subscriptions between
 * client and server. A call travels as InvokeBind and, if wanted, is answered by
 * InvokeBindResponse. Subscribing is itself such a call, with a SubscribeResult as its return
 * value; events and ends then come unasked, as SubscriptionNotify and Unsubscribed.
 */
#pragma once

#include <cstdint>
#include <string>

#include "dato/io/message.h"

namespace dato::rp {

enum class UnsubscribeReason { ClientRequest, Unpublished };

// What rp::Client and rp::Server say to each other. `args` and `returnValue` are archives, see
// rp/arguments.h.
namespace detail {

// Lets either side recognize a message of this protocol that it has no handling for.
class Message : public mo::Record<Message, 80, io::Message> {};

class InvokeBind : public mo::Record<InvokeBind, 81, Message> {
public:
    DATO_ATTRIBUTE(bindName, 1, 3, std::string);
    DATO_ATTRIBUTE(objectId, 2, 4, std::string);
    DATO_ATTRIBUTE(args, 3, 5, std::string);
    DATO_ATTRIBUTE(wantResponse, 4, 6, bool);
    DATO_ATTRIBUTE(timeout_ms, 5, 7, int);  // only with wantResponse
};

class InvokeBindResponse : public mo::Record<InvokeBindResponse, 82, Message> {
public:
    enum class Result {
        Success,
        NoSuchObject,
        MissingObjectId,
        NoSuchBind,
        IncorrectArguments,
        Denied,
        Exception,
    };

    DATO_ATTRIBUTE(result, 1, 3, Result);
    DATO_ATTRIBUTE(returnValue, 2, 4, std::string);  // of a failure its text
};

class SubscriptionNotify : public mo::Record<SubscriptionNotify, 83, Message> {
public:
    DATO_ATTRIBUTE(name, 1, 3, std::string);
    DATO_ATTRIBUTE(subscriptionSerialNum, 2, 4, uint32_t);  // unset: all subscriptions
    DATO_ATTRIBUTE(args, 3, 5, std::string);
};

class Unsubscribed : public mo::Record<Unsubscribed, 84, Message> {
public:
    DATO_ATTRIBUTE(name, 1, 3, std::string);
    DATO_ATTRIBUTE(reason, 2, 4, UnsubscribeReason);
};

enum class SubscribeResult { InternalError, Subscribed, NoSuchPublish, Denied };

// Each Client and each Server calls this, so it must bear being repeated within a process.
inline void registerMessages() {
    mo::registerClasses<InvokeBind, InvokeBindResponse, SubscriptionNotify, Unsubscribed>();
}

}  // namespace detail
}  // namespace dato::rp
