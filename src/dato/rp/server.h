#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <stdexcept>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

#include "dato/io/transport_server_ipc.h"
#include "dato/rp/arguments.h"
#include "dato/rp/messages.h"
#include "dato/rp/notify.h"
#include "dato/rp/stake.h"
#include "runtime/signals.h"

namespace dato::rp {

class DuplicateBind : public std::runtime_error {
    using std::runtime_error::runtime_error;
};

class DuplicatePublish : public std::runtime_error {
    using std::runtime_error::runtime_error;
};

// Offers functions ("binds") and events ("publications") to other processes.
//
//     Server server(context);
//     m_greet = server.createBind("greet", [](const std::string& name) { return "Hi " + name; });
//     server.publish("greeted", m_greeted);  // Notify<std::string> m_greeted
//     server.transport().listen(endpoint, perms);
//
// Handlers run on the context's thread, one at a time, so a slow one delays all clients unless
// it is given a thread of its own. What they take and return may be anything with archive
// operators; what they throw is told the caller. Passwords and the like are an
// ar::Secret<std::string>, which keeps the call out of the log.
class Server {
    struct BindTarget;

public:
    // Keeps a function callable. Once it is destroyed, on whatever thread, the function doesn't run
    // any more. May outlive the server.
    class Bind {
    public:
        ~Bind();
        Bind(const Bind&) = delete;
        Bind& operator=(const Bind&) = delete;

    private:
        friend class Server;
        Bind(std::shared_ptr<Stake<Server>> stake, std::string name,
             std::shared_ptr<BindTarget> target);

        const std::shared_ptr<Stake<Server>> m_stake;
        const std::string m_name;
        const std::shared_ptr<BindTarget> m_target;
    };

    struct InvokationContext {
        const std::string& address;  // of the caller, for the transport
        const detail::InvokeBind& request;
    };

    explicit Server(ev::ContextInterface& context);
    ~Server();
    Server(const Server&) = delete;
    Server& operator=(const Server&) = delete;

    TransportServerIPC& transport() { return m_transport; }

    // Throws DuplicateBind when the name is taken.
    //
    // With a delegator the handler runs on its thread. Each user may have ten such calls under way;
    // more are denied. One whose caller has gone or given up before its turn isn't made.
    template <class Handler>
    std::unique_ptr<Bind> createBind(const std::string& name, Handler handler,
                                     const CallDelegator* delegator = nullptr) {
        return addBind(name, makeInvoker(std::function(std::move(handler))), delegator);
    }

    // The call that the running handler serves. Throws std::runtime_error outside of handlers.
    static const InvokationContext& currentInvokation();
    // For which of many objects that call is. A handler that finds none by that id throws
    // detail::NoSuchObject.
    //
    //     createBind("close", [this] { find(Server::currentObjectId()).close(); });
    static const std::string& currentObjectId();

    // Gives the event a name, instead of an earlier one. Throws DuplicatePublish when another event
    // has it. The authorizer is asked on the context's thread.
    void publish(const std::string& name, detail::NotifyBase& notify,
                 SubscribeAuthorizer authorizer = {});

private:
    friend class detail::NotifyBase;

    struct Invoker {
        std::function<std::string(ar::Unarchiver&)> call;  // arguments to result
        bool isSecret;
    };

    template <class R, class... Parameters>
    static Invoker makeInvoker(std::function<R(Parameters...)> function) {
        auto call = [function = std::move(function)](ar::Unarchiver& args) {
            if constexpr (std::is_void_v<R>) {
                detail::callWith(function, args);
                return ar::archiveToString(0);
            } else {
                return ar::archiveToString(detail::callWith(function, args));
            }
        };
        return {std::move(call), detail::haveSecrets<R, Parameters...>};
    }

    std::unique_ptr<Bind> addBind(const std::string& name, Invoker invoker,
                                  const CallDelegator* delegator);
    std::shared_ptr<BindTarget> findBind(const std::string& name) const;

    using Answer = std::unique_ptr<detail::Message>;  // none when nobody waits for it

    void onMessage(TransportServerIPC::Received& received);
    Answer onInvokeBind(const detail::InvokeBind& request, const std::string& address);
    static Answer invoke(BindTarget* bind, const InvokationContext& context);
    Answer invokeElsewhere(const std::shared_ptr<BindTarget>& bind,
                           const InvokationContext& context);
    // What that does on the other thread.
    static void invokeHere(Stake<Server>& stake, BindTarget& bind,
                           const InvokationContext& context);

    detail::SubscribeResult onSubscribe(const std::string& name, uint32_t serialNum,
                                        bool fetchLast);
    void onFetchLast(const std::string& name, uint32_t serialNum);
    void onUnsubscribe(const std::string& name);
    void onClientGone(int client);

    // With the stake.
    detail::NotifyBase* findPublication(const std::string& name) const;
    void unpublish(detail::NotifyBase& notify);
    void sendLast(const detail::NotifyBase& notify, const detail::NotifyBase::Subscriber& to,
                  std::optional<uint32_t> serialNum);
    void send(const std::string& address, std::unique_ptr<detail::Message> message,
              const char* kind);

    const std::shared_ptr<Stake<Server>> m_stake;
    TransportServerIPC m_transport;
    const std::unique_ptr<CallDelegator> m_delegator;

    std::map<std::string, std::shared_ptr<BindTarget>> m_binds;
    std::map<std::string, detail::NotifyBase*> m_publications;

    std::vector<std::unique_ptr<Bind>> m_reservedBinds;
    signals::has_slots m_slots;
};

}  // namespace dato::rp
