/*
 * Answers calls from other processes and sends them events. An InvokeBind goes from onMessage()
 * through onInvokeBind() to invoke(), directly or, for a bind with a delegator, by way of
 * invokeElsewhere() and invokeHere(). Subscribing takes the same path, through reserved binds that
 * change the subscribers of a NotifyBase; notifications leave through sendLast() and send(). The
 * stake's mutex guards binds, publications and the owner pointer, and its holders call methods
 * that take it again, so it must be recursive.
 */
#include "dato/rp/server.h"

#include "dato/io/log_stream.h"
#include "runtime/clocks.h"
#include "runtime/gate.h"
#include "runtime/scope_exit.h"

namespace dato::rp {

using detail::InvokeBind;
using detail::InvokeBindResponse;
using detail::NotifyBase;
using detail::SubscribeResult;
using Result = InvokeBindResponse::Result;

// Shared by the map, the Bind and deferred calls, so a call that has found its target can still
// ask the gate after the bind was destroyed.
struct Server::BindTarget {
    Gate gate;
    const Invoker invoker;
    const std::shared_ptr<CallDelegator::Handle> delegator;  // none: on the transport's context
};

namespace {

// Set by invoke() while a handler runs on this thread, null otherwise.
thread_local const Server::InvokationContext* innermostInvokation = nullptr;

std::string shortName(const InvokeBind& request) {
    return request.bindName->substr(0, 64);
}

std::string describeArgs(const InvokeBind& request, bool isSecret) {
    return " and args: " + (isSecret ? "withheld" : request.args->substr(0, 1024));
}

std::string describe(const InvokeBind& request, bool isSecret) {
    return "for bindName: '" + shortName(request) +
           "', objectId: " + request.objectId->substr(0, 64) + describeArgs(request, isSecret);
}

// A call that is under way on a thread of its own.
class CallElsewhere {
public:
    // The count goes up when the call is deferred, not when it starts, so waiting calls weigh
    // against the user's limit too.
    explicit CallElsewhere(std::shared_ptr<io::Sender> sender) : m_sender(std::move(sender)) {
        ++m_sender->callsElsewhere;
    }
    // Moving empties the source's pointer, so the count still goes down just once.
    CallElsewhere(CallElsewhere&&) = default;
    ~CallElsewhere() {
        if (m_sender)
            --m_sender->callsElsewhere;
    }

private:
    std::shared_ptr<io::Sender> m_sender;
};

void complain(const std::string& what) {
    DATO_LOG(Calls, Error) << "dato::rp::Server -- " << what;
}

// Whether the caller has given up.
bool isTooLate(const InvokeBind& request) {
    // Times are in microseconds: a request received at 5,000,000 with a timeout of 2000 ms is too
    // late from 5,000,000 + 2000 * 1000 = 7,000,000 on. 1000LL keeps the product from overflowing
    // an int. The timeout isn't read for a call that wants no answer.
    return *request.wantResponse &&
           clocks::monotonicMicroseconds() >= request.receivedAt + *request.timeout_ms * 1000LL;
}

// Null means that nothing is sent: the caller wanted no answer, or gave up waiting before there
// was one.
std::unique_ptr<detail::Message> answerTo(const InvokeBind& request, Result result,
                                          const std::string& text, bool isSecret) {
    if (!*request.wantResponse)
        return nullptr;
    if (isTooLate(request)) {
        complain(
            "not sending InvokeBindResponse because client has already given up waiting for "
            "any response -- bind name: " +
            shortName(request));
        return nullptr;
    }
    auto response = std::make_unique<InvokeBindResponse>();
    response->responseForMsgSeq.set(*request.msgSeq);
    response->result.set(result);
    response->returnValue.set(text);
    response->isSecret = isSecret;
    return response;
}

}  // namespace

Server::Bind::Bind(std::shared_ptr<Stake<Server>> stake, std::string name,
                   std::shared_ptr<BindTarget> target)
    : m_stake(std::move(stake)), m_name(std::move(name)), m_target(std::move(target)) {}

// First the name goes, so no new call finds the bind; then the gate stops calls that found it
// before. It is closed without the mutex, since a handler still running may need that, for example
// to notify.
Server::Bind::~Bind() {
    {
        const std::lock_guard lock(m_stake->mutex);
        if (m_stake->owner) {
            DATO_LOG(Calls, Debug) << "dato::rp::Server -- destroying bind [" << m_name << "]";
            m_stake->owner->m_binds.erase(m_name);
        }
    }
    m_target->gate.close();
}

Server::Server(ev::ContextInterface& context)
    : m_stake(std::make_shared<Stake<Server>>(*this)),
      m_transport(context,
                  [stake = m_stake](const io::Message& message) {
                      // Tells the transport whether a message is secret. An unknown bind counts as
                      // secret, since nothing says what its arguments hold. The lambda keeps the
                      // stake and checks the owner, so it doesn't touch a server that has ended.
                      const auto* request = dynamic_cast<const InvokeBind*>(&message);
                      if (!request)
                          return false;
                      const std::lock_guard lock(stake->mutex);
                      const auto bind =
                          stake->owner ? stake->owner->findBind(*request->bindName) : nullptr;
                      return !bind || bind->invoker.isSecret;
                  }),
      m_delegator(context.createCallDelegator()) {
    detail::registerMessages();
    m_transport.eventMessageReceived.connect(&m_slots,
                                             [this](auto& received) { onMessage(received); });
    m_transport.eventClientDisconnected.connect(
        &m_slots, [this](int client) { onClientGone(client); }, *m_delegator);

    // Without a delegator these run within onInvokeBind(), and learn from currentInvokation()
    // which connection is asking.
    m_reservedBinds.push_back(createBind(
        "__pubsub_subscribe", [this](const std::string& name, uint32_t serialNum, bool fetchLast) {
            return onSubscribe(name, serialNum, fetchLast);
        }));
    m_reservedBinds.push_back(createBind(
        "__pubsub_fetch_last",
        [this](const std::string& name, uint32_t serialNum) { onFetchLast(name, serialNum); }));
    m_reservedBinds.push_back(createBind("__pubsub_unsubscribe",
                                         [this](const std::string& name) { onUnsubscribe(name); }));
}

Server::~Server() {
    m_slots.disconnect_all();
    const std::lock_guard lock(m_stake->mutex);
    if (!m_publications.empty())
        DATO_LOG(Calls, Error)
            << "dato::rp::Server is being destroyed, but there are still published "
               "Notify objects associated with the Server";
    while (!m_publications.empty())
        unpublish(*m_publications.begin()->second);
    // The reserved binds are members, destroyed after this body. With a null owner ~Bind() leaves
    // m_binds alone.
    m_stake->owner = nullptr;
}

std::unique_ptr<Server::Bind> Server::addBind(const std::string& name, Invoker invoker,
                                              const CallDelegator* delegator) {
    DATO_LOG(Calls, Debug) << "dato::rp::Server -- creating bind [" << name << "]";
    auto target = std::shared_ptr<BindTarget>(
        new BindTarget{{}, std::move(invoker), delegator ? delegator->handle() : nullptr});
    const std::lock_guard lock(m_stake->mutex);
    if (!m_binds.emplace(name, target).second)
        throw DuplicateBind("duplicate bind: " + name);
    return std::unique_ptr<Bind>(new Bind(m_stake, name, std::move(target)));
}

std::shared_ptr<Server::BindTarget> Server::findBind(const std::string& name) const {
    const std::lock_guard lock(m_stake->mutex);
    const auto bind = m_binds.find(name);
    return bind == m_binds.end() ? nullptr : bind->second;
}

const Server::InvokationContext& Server::currentInvokation() {
    if (!innermostInvokation)
        throw std::runtime_error(
            "no dato::rp invokation is currently being handled within this thread");
    return *innermostInvokation;
}

// Within a handler the exception ends in invoke(), which answers MissingObjectId. Outside of one
// currentInvokation() throws first.
const std::string& Server::currentObjectId() {
    const auto& id = currentInvokation().request.objectId;
    if (!id.isSet())
        throw detail::MissingObjectId();
    return *id;
}

void Server::onMessage(TransportServerIPC::Received& received) {
    // A null answer means that none is due now: a deferred call sends its own later, from
    // invokeHere().
    if (const auto* request = dynamic_cast<const InvokeBind*>(&received.message))
        received.answer = onInvokeBind(*request, received.address);
    else if (dynamic_cast<const detail::Message*>(&received.message))
        throw std::runtime_error("unhandled message type in dato::rp::Server: " +
                                 std::to_string(received.message.metaClass().classId()));
}

Server::Answer Server::onInvokeBind(const InvokeBind& request, const std::string& address) {
    DATO_LOG(Calls, Debug) << "dato::rp::Server -- bind invoke request for [" << *request.bindName
                           << "]";
    const InvokationContext context{address, request};
    const auto bind = findBind(*request.bindName);
    return bind && bind->delegator ? invokeElsewhere(bind, context) : invoke(bind.get(), context);
}

Server::Answer Server::invokeElsewhere(const std::shared_ptr<BindTarget>& bind,
                                       const InvokationContext& context) {
    constexpr int mostPerUser = 10;
    const auto& [address, request] = context;
    // With 10 calls waiting or running the next one is denied at once, not queued.
    if (request.sender->callsElsewhere >= mostPerUser) {
        complain(
            "denying InvokeBind because too many calls of its user are under way -- bind "
            "name: " +
            shortName(request));
        return answerTo(request, Result::Denied, "too many calls are under way", true);
    }

    // The lambda takes its own address and request, as it runs after this method has returned. If
    // defer() refuses, the caller hears the same as for an unknown bind.
    const bool isDeferred = bind->delegator->defer(
        [stake = m_stake, bind, address = address, request = request,
         call = CallElsewhere(request.sender)] { invokeHere(*stake, *bind, {address, request}); });
    return isDeferred ? nullptr : answerTo(request, Result::NoSuchBind, "", true);
}

// The server may end while the handler runs.
void Server::invokeHere(Stake<Server>& stake, BindTarget& bind, const InvokationContext& context) {
    const auto& [address, request] = context;
    const tavlo::Sharing his(request.sender->log);
    {
        // Released before the handler starts, so a long call doesn't block the server. The owner
        // is tested first because isConnected() goes through it. If the caller has left, a call
        // that wanted no answer still runs.
        const std::lock_guard lock(stake.mutex);
        const auto isConnected = [&] {
            return stake.owner->m_transport.peerIdentity(address).pid != 0;
        };
        if (!stake.owner || (*request.wantResponse && !isConnected()))
            return;
    }
    Answer answer = invoke(&bind, context);
    // The owner is tested anew, since the server may have ended meanwhile. ~Server() needs this
    // mutex, so it can't finish during the sending.
    const std::lock_guard lock(stake.mutex);
    if (answer && stake.owner)
        stake.owner->send(address, std::move(answer), "InvokeBindResponse");
}

Server::Answer Server::invoke(BindTarget* bind, const InvokationContext& context) {
    const InvokeBind& request = context.request;
    // A deferred call may have waited until its caller gave up. Dropped here, it has no late
    // effects.
    if (isTooLate(request)) {
        complain(
            "dropping InvokeBind because client has already given up waiting for any response "
            "-- bind name: " +
            shortName(request) + ", timeout: " + std::to_string(*request.timeout_ms));
        return nullptr;
    }

    const bool isSecret = !bind || bind->invoker.isSecret;
    const auto answer = [&](Result result, const std::string& text) {
        return answerTo(request, result, text, isSecret);
    };
    if (!bind) {
        complain("received an unbound bind name: " + shortName(request));
        return answer(Result::NoSuchBind, "");
    }
    // Lasts until the method returns, so it spans the handler. A closed gate means that ~Bind()
    // came after findBind(), and the answer is that for an unknown bind.
    const Gate::Visit visit(bind->gate);
    if (!visit)
        return answer(Result::NoSuchBind, "");

    // Handlers can nest on one thread. The inner call sets its own context and, on leaving, even
    // by an exception, puts the outer one back.
    const ScopeExit restore{
        [outer = std::exchange(innermostInvokation, &context)] { innermostInvokation = outer; }};
    try {
        ar::Unarchiver args(*request.args);
        if (isSecret)
            args.hideInput();
        return answer(Result::Success, bind->invoker.call(args));
    } catch (const detail::NoSuchObject&) {
        complain("received binding invokation request for a nonexistent object " +
                 describe(request, isSecret));
        return answer(Result::NoSuchObject, "");
    } catch (const detail::MissingObjectId&) {
        complain(
            "received binding invokation request for a method binding but object id was missing "
            "for bindName: '" +
            shortName(request) + "'" + describeArgs(request, isSecret));
        return answer(Result::MissingObjectId, "");
    } catch (const detail::IncorrectArguments& error) {
        complain("received binding invokation request with incorrect arguments " +
                 describe(request, isSecret) + " -- " + error.what());
        return answer(Result::IncorrectArguments, error.what());
    } catch (const std::exception& error) {
        // Clauses are tried in order, so this general one must stand below the narrower ones.
        complain("exception thrown " + describe(request, isSecret) + " -- " + error.what());
        return answer(Result::Exception, error.what());
    } catch (const ev::ExitException& exit) {
        // Without this clause the one below would swallow the exit and answer "unknown". It is
        // passed on instead, and no answer is sent.
        DATO_LOG(Calls, Error) << "dato::rp::Server -- ev::ExitException thrown "
                               << describe(request, isSecret) << " -- " << exit.text();
        throw;
    } catch (...) {
        complain("unknown exception thrown " + describe(request, isSecret));
        return answer(Result::Exception, "unknown");
    }
}

void Server::publish(const std::string& name, NotifyBase& notify, SubscribeAuthorizer authorizer) {
    DATO_LOG(Calls, Debug) << "dato::rp::Server -- publishing [" << name << "]";
    if (name.empty())
        throw std::runtime_error("dato::rp::Client::publish -- name may not be empty");
    const std::lock_guard lock(m_stake->mutex);
    if (const NotifyBase* owner = findPublication(name)) {
        if (owner != &notify)
            throw DuplicatePublish("duplicate publish: " + name);
        return;
    }
    // Ends a publication under another name, perhaps at another server. This must come before the
    // stake is replaced, as it goes through the old one. The last values are kept for subscribers
    // of the new name.
    notify.unpublish();
    notify.m_stake = m_stake;
    notify.m_name = name;
    notify.m_authorizer = std::move(authorizer);
    m_publications.emplace(name, &notify);
}

void Server::unpublish(NotifyBase& notify) {
    DATO_LOG(Calls, Debug) << "dato::rp::Server -- unpublishing [" << notify.m_name << "]";
    for (const auto& [client, subscriber] : notify.m_subscribers) {
        auto message = std::make_unique<detail::Unsubscribed>();
        message->name.set(notify.m_name);
        message->reason.set(UnsubscribeReason::Unpublished);
        send(subscriber.address, std::move(message), "Unsubscribe");
    }
    // The messages and this erase need the name, so it is cleared after them.
    m_publications.erase(notify.m_name);
    notify.m_name.clear();
    notify.m_authorizer = nullptr;
    notify.m_subscribers.clear();
}

// Takes no lock: its callers hold the mutex and must keep it while they use the pointer.
NotifyBase* Server::findPublication(const std::string& name) const {
    const auto publication = m_publications.find(name);
    return publication == m_publications.end() ? nullptr : publication->second;
}

SubscribeResult Server::onSubscribe(const std::string& name, uint32_t serialNum, bool fetchLast) {
    const auto& [address, request] = currentInvokation();
    DATO_LOG(Calls, Detail) << "subscribing fromAddress: " << address << " to name: " << name
                            << " for serialNum: " << serialNum;
    const io::Actor& actor = *request.actor;
    std::unique_lock lock(m_stake->mutex);
    NotifyBase* notify = findPublication(name);
    // Copied, because it is called without the mutex and the publication may end meanwhile.
    if (const SubscribeAuthorizer isAllowed = notify ? notify->m_authorizer : nullptr) {
        lock.unlock();
        if (!isAllowed(actor, name, serialNum)) {
            DATO_LOG(Calls, Debug)
                << "permission denied when " << describeObject(actor) << " subscribed to " << name;
            return SubscribeResult::Denied;
        }
        lock.lock();
        // Looked up again, since the old pointer may no longer be valid.
        notify = findPublication(name);
    }
    if (!notify) {
        DATO_LOG(Calls, Debug) << "dato::rp::Server -- no such publication exists for name: "
                               << name.substr(0, 64);
        return SubscribeResult::NoSuchPublish;
    }
    // A connection has one entry, which a second subscription to the name leaves as it is.
    // notify() takes the same mutex, so an event is either the last one already or goes to the new
    // subscriber too.
    notify->m_subscribers.try_emplace(*actor.clientId, actor, address);
    if (fetchLast)
        sendLast(*notify, {actor, address}, serialNum);
    return SubscribeResult::Subscribed;
}

void Server::onFetchLast(const std::string& name, uint32_t serialNum) {
    const auto& [address, request] = currentInvokation();
    DATO_LOG(Calls, Detail) << "sending last notification back to fromAddress: " << address
                            << " to name: " << name << " for serialNum: " << serialNum;
    const std::lock_guard lock(m_stake->mutex);
    const NotifyBase* notify = findPublication(name);
    const io::Actor& actor = *request.actor;
    // No authorizer is asked here, so for an event that has one the connection must already be
    // subscribed.
    if (notify && (!notify->m_authorizer || notify->m_subscribers.contains(*actor.clientId)))
        sendLast(*notify, {actor, address}, serialNum);
}

// Drops the whole connection from the event, so a client sends this only with its last
// subscription to the name.
void Server::onUnsubscribe(const std::string& name) {
    const std::lock_guard lock(m_stake->mutex);
    if (NotifyBase* notify = findPublication(name))
        notify->m_subscribers.erase(*currentInvokation().request.actor->clientId);
}

void Server::onClientGone(int client) {
    const std::lock_guard lock(m_stake->mutex);
    for (const auto& [name, notify] : m_publications)
        notify->m_subscribers.erase(client);
}

// Without a serial number, as from notify(), the message is for all subscriptions of the client.
// With one, its other subscriptions don't hear an old event again.
void Server::sendLast(const NotifyBase& notify, const NotifyBase::Subscriber& to,
                      std::optional<uint32_t> serialNum) {
    if (!notify.m_last)
        return;
    auto message = std::make_unique<detail::SubscriptionNotify>();
    message->actor.set(to.actor);
    message->name.set(notify.m_name);
    if (serialNum)
        message->subscriptionSerialNum.set(*serialNum);
    message->args.set(*notify.m_last);
    send(to.address, std::move(message), "SubscriptionNotify");
}

// All notifications leave on the context's thread, in the order in which they were made.
void Server::send(const std::string& address, std::unique_ptr<detail::Message> message,
                  const char* kind) {
    // May run later, so it owns the address and the message and checks only then whether the
    // client is there. A failure is logged and not thrown, so notify() goes on to the next
    // subscriber.
    auto sendNow = [&transport = m_transport, address, message = std::move(message), kind] {
        if (transport.peerIdentity(address).pid == 0)
            return;  // the client has gone
        try {
            transport.sendMessage(address, *message);
        } catch (const std::exception& error) {
            DATO_LOG(Calls, Error) << "dato::rp::Server -- failed to send " << kind
                                   << " message to client -- " << error.what();
        }
    };
    if (m_delegator->isSameThread())
        sendNow();
    else
        m_delegator->defer(std::move(sendNow));
}

}  // namespace dato::rp
