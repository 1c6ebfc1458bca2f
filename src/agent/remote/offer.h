#pragma once

#include <functional>
#include <memory>
#include <stdexcept>
#include <tuple>
#include <type_traits>
#include <utility>
#include <vector>

#include "agent/remote/names.h"
#include "dato/rp/server.h"

namespace harlen::remote {

// What a part of the service offers to other processes while it lives:
//
//     Offer m_offer;    // a late member
//
//     m_offer.state(names::description, agent.description());
//     m_offer.action(agent.enableAction());
//     m_offer.function(names::requestSendStats, [&agent] { agent.requestSendStats(); });
//
// All that throws dato::rp::DuplicateBind or DuplicatePublish for a name that is taken.
class Offer {
public:
    explicit Offer(dato::rp::Server& server) : m_server(server) {}
    ~Offer() {
        while (!m_offered.empty())
            m_offered.pop_back();  // the last first
    }
    Offer(const Offer&) = delete;
    Offer& operator=(const Offer&) = delete;

    // One that takes long gets a delegator, on whose thread it runs.
    template <class Signature>
    void function(const Function<Signature>& name,
                  std::type_identity_t<std::function<Signature>> body,
                  const CallDelegator* delegator = nullptr) {
        m_offered.emplace_back(m_server.createBind(name.toString(), std::move(body), delegator));
    }

    // One that changes something for everybody. Whoever calls such ones without end is refused.
    template <class... Parameters>
    void command(const Function<void(Parameters...)>& name,
                 std::type_identity_t<std::function<void(Parameters...)>> body) {
        function(name, [body = std::move(body)](const std::decay_t<Parameters>&... values) {
            if (!dato::rp::Server::currentInvokation().request.sender->mayAct())
                throw std::runtime_error("too many requests");
            body(values...);
        });
    }

    // Happens when its owner says so.
    template <class... Values>
    void event(const Event<Values...>& name, dato::rp::Notify<Values...>& notify) {
        m_server.publish(name.toString(), notify);
    }
    // Happens when the signal is emitted. The sender, if there is one, isn't told.
    template <class... Values>
    void event(const Event<Values...>& name, signals::signal<Values...>& source) {
        auto& published = publish<Values...>(name.toString());
        source.connect(&published.slots, std::ref(published.notify));
    }
    template <class Sender, class... Values>
    void event(const Event<Values...>& name, signals::signal<Sender*, Values...>& source) {
        auto& published = publish<Values...>(name.toString());
        source.connect(&published.slots, [&published](Sender*, const Values&... values) {
            published.notify(values...);
        });
    }

    // Is read now and whenever the signal is emitted.
    template <class... Values, class... Args>
    void value(const Value<Values...>& name, signals::signal<Args...>& changed,
               std::type_identity_t<std::function<std::tuple<Values...>()>> read) {
        publishValue<Values...>(name.toString(), changed, std::move(read));
    }

    template <class T>
    void state(const State<T>& name, const StateBase<T>& state) {
        publishValue<T, std::string>(name.toString(), state.eventChanged, [&state] {
            return std::tuple(state.getValue(), state.getValueText());
        });
    }

    // All but how it starts, as that takes other arguments for each.
    template <class ActionState>
    void action(ActionBase<ActionState>& action);
    void action(ContinuousActionBase& continuous) {
        action<ContinuousActionState>(continuous);
        command(of(continuous, names::stop), [&continuous] { continuous.stop(); });
    }

private:
    template <class... Values>
    struct Published {
        dato::rp::Notify<Values...> notify;
        signals::has_slots slots;
    };

    template <class... Values>
    Published<Values...>& publish(const std::string& name) {
        auto published = std::make_shared<Published<Values...>>();
        m_server.publish(name, published->notify);
        m_offered.push_back(published);
        return *published;
    }

    template <class... Values, class... Args, class Read>
    void publishValue(const std::string& name, signals::signal<Args...>& changed, Read read) {
        auto& published = publish<Values...>(name);
        // Read anew each time: another slot may have changed it again since the emission began.
        auto notify = [&published, read = std::move(read)] {
            std::apply(published.notify, read());
        };
        changed.connect(&published.slots, notify);
        notify();
    }

    dato::rp::Server& m_server;
    std::vector<std::shared_ptr<void>> m_offered;
};

template <class ActionState>
void Offer::action(ActionBase<ActionState>& action) {
    state(of(action, names::availability), action.availability());
    value(of(action, names::appearance), action.appearanceChanged, [&action] {
        // In braces they are read in their order: the message may bring new flags.
        return std::tuple{action.text(), action.iconText(), action.toolTip(),
                          action.confirmationMessage(), action.confirmationFlags()};
    });
    function(of(action, names::confirmationMessage),
             [&action] { return action.confirmationMessage(); });
    function(of(action, names::confirmationFlags),
             [&action] { return action.confirmationFlags(); });
    value(of(action, names::actionState<ActionState>), action.state().eventValueChanged,
          [&action] { return action.state().getValue(); });
    event(of(action, names::failure), action.eventFailure);
    event(of(action, names::progress), action.eventProgress);
    command(of(action, names::cancel), [&action] { action.cancel(); });
    function(of(action, names::isCancelable), [&action] { return action.isCancelable(); });
}

}  // namespace harlen::remote
