#pragma once

#include <atomic>
#include <concepts>
#include <functional>
#include <memory>
#include <mutex>
#include <tuple>
#include <type_traits>
#include <utility>
#include <vector>

#include "runtime/call_delegate.h"
#include "runtime/call_delegator.h"
#include "runtime/connections.h"

// Signals and slots across threads.
//
//     signals::signal<int> eventProgress;
//
//     job.eventProgress.connect(&m_slots, [this](int done) { show(done); });
//     job.eventProgress.connect(&m_slots, [this](int done) { show(done); }, delegator);
//     job.eventProgress.connect(eventProgress);
//     job.eventProgress.emit(50);
//
// The first slot runs on the emitting thread, the second on the delegator's. The third connection
// emits the other signal.
//
// What receives signals has a has_slots as its last member, before a CThread if it has one. When
// that dies, or disconnects, no slot runs any more: disconnecting waits for one that runs on
// another thread. Don't hold a lock over a disconnect that a slot may want, and don't let two slots
// disconnect each other from two threads.
//
// A slot may connect, disconnect, emit, and destroy its receiver or the signal. No lock is held
// while it runs: when two threads emit the same signal, they may be in the same slot.
namespace signals {

enum class Delivery {
    WhenNeeded,  // at once when the emission is on the delegator's own thread
    AlwaysQueued,
};

// The receiving end. Always a member: a base would die after the members that the slots use.
class has_slots final {
public:
    has_slots() = default;
    ~has_slots() { disconnect_all(); }
    has_slots(const has_slots&) = delete;
    has_slots& operator=(const has_slots&) = delete;

    void disconnect_all();

private:
    template <class...>
    friend class signal;

    struct Incoming {
        std::shared_ptr<detail::ConnectionList> list;
        std::weak_ptr<detail::Connection> connection;
    };

    void add(const std::shared_ptr<detail::Connection>& connection);

    std::mutex m_mutex;
    std::vector<Incoming> m_connections;
};

template <class... Args>
class signal {
public:
    signal() = default;
    ~signal() {
        m_emitters.disconnect_all();
        m_connections->abandon();
    }
    signal(const signal&) = delete;
    signal& operator=(const signal&) = delete;

    // Calls the slots in the order in which they were connected. What a slot throws ends the
    // emission and comes out here.
    void emit(const Args&... args) {
        if (m_connections->count() == 0 || m_blocked)
            return;
        // From here on a slot may destroy the signal.
        detail::ConnectionList::Emission emission(*m_connections);
        for (auto* connection = emission.first(); connection; connection = emission.next())
            static_cast<Connection*>(connection)->emit(args...);
    }

    // A slot is anything callable. It may take fewer arguments than the signal has.
    template <class Slot>
    void connect(has_slots* receiver, Slot slot) {
        add(receiver, std::move(slot), nullptr, Delivery::WhenNeeded);
    }
    template <class Slot>
    void connect(has_slots* receiver, Slot slot, const CallDelegator& delegator,
                 Delivery delivery = Delivery::WhenNeeded) {
        add(receiver, std::move(slot), delegator.handle(), delivery);
    }
    template <class... Fewer>
    void connect(signal<Fewer...>& other) {
        connect(&other.m_emitters, [&other](const Fewer&... args) { other.emit(args...); });
    }

    void disconnect(const has_slots* receiver) { m_connections->disconnect(receiver); }

    // A blocked signal emits nothing.
    void block(bool blocked = true) { m_blocked = blocked; }

    size_t connectionCount() const { return m_connections->count(); }

private:
    template <class...>
    friend class signal;

    using Handle = std::shared_ptr<CallDelegator::Handle>;

    class Connection : public detail::Connection, public std::enable_shared_from_this<Connection> {
    public:
        using Slot = std::function<void(const Args&...)>;

        Connection(std::shared_ptr<detail::ConnectionList> list, const has_slots* receiver,
                   Slot slot, Handle delegator, Delivery delivery)
            : detail::Connection(std::move(list), receiver),
              m_slot(std::move(slot)),
              m_delegator(std::move(delegator)),
              m_delivery(delivery) {}

        void emit(const Args&... args) {
            if (!m_delegator) {
                if (detail::check_emit_thread) [[unlikely]]
                    checkThread();
                m_slot(args...);
            } else if (m_delivery == Delivery::WhenNeeded && m_delegator->isSameThread()) {
                m_slot(args...);
            } else {
                deferCall<const Args&...>(*m_delegator, this->shared_from_this(), args...);
            }
        }

        // From the delegator's queue.
        bool call(const Args&... args) {
            const detail::ConnectionList::QueuedCall call(*this);
            if (call)
                m_slot(args...);
            return bool(call);
        }

    private:
        const Slot m_slot;
        const Handle m_delegator;  // none: a direct connection
        const Delivery m_delivery;
    };

    template <class Slot>
    void add(has_slots* receiver, Slot slot, Handle delegator, Delivery delivery) {
        auto connection = std::make_shared<Connection>(
            m_connections, receiver,
            [slot = std::move(slot)](const Args&... args) mutable {
                callWithFitting(slot, std::tie(args...), std::index_sequence_for<Args...>());
            },
            std::move(delegator), delivery);
        receiver->add(connection);
        m_connections->add(std::move(connection));
    }

    // Leaves away the last arguments that the slot doesn't take.
    template <class Slot, class Arguments, size_t... i>
    static void callWithFitting(Slot& slot, const Arguments& args, std::index_sequence<i...>) {
        if constexpr (std::invocable<Slot&, std::tuple_element_t<i, Arguments>...>)
            slot(std::get<i>(args)...);
        else if constexpr (sizeof...(i) > 0)
            callWithFitting(slot, args, std::make_index_sequence<sizeof...(i) - 1>());
        else
            static_assert(!sizeof(Slot), "the slot takes other arguments than the signal has");
    }

    const std::shared_ptr<detail::ConnectionList> m_connections =
        std::make_shared<detail::ConnectionList>();
    has_slots m_emitters;  // receives the signals that emit this one
    std::atomic<bool> m_blocked = false;
};

}  // namespace signals
