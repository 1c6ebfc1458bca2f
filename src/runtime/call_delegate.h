#pragma once

#include <functional>
#include <memory>
#include <tuple>
#include <type_traits>
#include <utility>

#include "log/log.h"
#include "runtime/call_delegator.h"
#include "runtime/gate.h"

// Queues `target->call(arguments...)` with copies of the arguments. call() returns false when the
// target no longer wants to be called. False when the delegator is gone.
template <class... Parameters, class Target>
bool deferCall(CallDelegator::Handle& delegator, std::shared_ptr<Target> target,
               Parameters&&... arguments) {
    return delegator.defer(
        [target = std::move(target), held = std::tuple<std::decay_t<Parameters>...>(
                                         std::forward<Parameters>(arguments)...)]() mutable {
            const auto call = [&](auto&... values) {
                return target->call(static_cast<Parameters&&>(values)...);
            };
            if (!std::apply(call, held))
                LOG(UTIL, WARNING)
                    << "ignoring delegated invokation -- CallDelegate<> has been destroyed";
        });
}

template <class Signature>
class CallDelegate;

// A function that runs on a delegator's thread, wherever it is called.
//
//     CallDelegate<void(std::unique_ptr<Message>)> m_forward;   // a late member
//
//     m_forward(delegator, [this](std::unique_ptr<Message> message) { handle(*message); })
//     m_reader.start(std::ref(m_forward));
//
// A call moves its arguments into the queue and returns at once: true, or false when the
// delegator is gone. Calls that still wait when the CallDelegate dies are dropped with a log
// line; its destructor waits for one that runs on another thread.
template <class... Parameters>
class CallDelegate<void(Parameters...)> {
public:
    CallDelegate(const CallDelegator& delegator, std::function<void(Parameters...)> function)
        : m_delegator(delegator.handle()),
          m_target(std::make_shared<Target>(std::move(function))) {}
    ~CallDelegate() { m_target->gate.close(); }
    CallDelegate(const CallDelegate&) = delete;
    CallDelegate& operator=(const CallDelegate&) = delete;

    bool operator()(Parameters... arguments) const {
        return deferCall<Parameters...>(*m_delegator, m_target,
                                        std::forward<Parameters>(arguments)...);
    }

private:
    struct Target {
        explicit Target(std::function<void(Parameters...)> f) : function(std::move(f)) {}

        bool call(Parameters... arguments) {
            const Gate::Visit visit(gate);
            if (visit)
                function(std::forward<Parameters>(arguments)...);
            return bool(visit);
        }

        Gate gate;
        const std::function<void(Parameters...)> function;
    };

    const std::shared_ptr<CallDelegator::Handle> m_delegator;
    const std::shared_ptr<Target> m_target;
};
