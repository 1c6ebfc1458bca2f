#pragma once

#include <atomic>
#include <cstdint>

// For a call that comes later or from another thread, when whom it is for may be gone, take the
// first of these that fits. What comes too late is dropped:
//
//     a signal, connected with a delegator   others tell something, whoever listens
//     ev::Timer                              you call yourself when time has passed
//     ev::Async                              you want the result of one slow call
//     CallDelegate                           others call one function of yours, on your thread
//     CallDelegator::defer()                 others bring any calls to your thread
//     deferCall()                            to build another such tool that queues calls
//     dato::rp's Stake                       within RPC: what is called back locks its owner, too
//     Gate                                   others come in directly, on their own threads
//
// Lets threads into an object until it dies on one of them. The gate outlives the object:
// whoever may come late shares it.
//
//     if (Gate::Visit visit{m_shared->gate})
//         m_shared->timer.fire();
//
// The object's destructor closes the gate first. A visit that comes later fails, and visits on
// other threads have ended when close() returns. The calling thread's own ones go on, so an
// object may be destroyed by what it calls.
class Gate {
public:
    class Visit {
    public:
        explicit Visit(Gate& gate)
            : m_gate(gate),
              m_outer(innermost),
              m_entered(!(gate.m_visits.fetch_add(1, std::memory_order_acquire) & closed)) {
            innermost = this;
        }
        ~Visit() {
            innermost = m_outer;
            if (m_gate.m_visits.fetch_sub(1, std::memory_order_release) & closed) [[unlikely]]
                m_gate.m_visits.notify_all();
        }
        Visit(const Visit&) = delete;
        Visit& operator=(const Visit&) = delete;

        explicit operator bool() const { return m_entered; }

    private:
        friend class Gate;

        // The calling thread's visits to any gate.
        inline static constinit thread_local Visit* innermost = nullptr;

        Gate& m_gate;
        Visit* m_outer;
        bool m_entered;
    };

    void close();

private:
    static constexpr uint32_t closed = 1U << 31;

    std::atomic<uint32_t> m_visits = 0;
};
