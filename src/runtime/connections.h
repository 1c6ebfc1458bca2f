#pragma once

#include <atomic>
#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <thread>
#include <utility>
#include <vector>

// What lies between signals and slots; runtime/signals.h is for use.
//
// A receiver knows its connections, a connection knows the list of its signal, and that list
// knows no receiver. So whichever end dies first, and on whichever thread, there is one lock to
// take, and it is never held while a slot runs.
namespace signals {

class has_slots;

namespace detail {

// While true, the process ends when a direct connection is emitted on another thread than the
// first time.
extern std::atomic<bool> check_emit_thread;

class ConnectionList;

class Connection {
public:
    Connection(std::shared_ptr<ConnectionList> list, const has_slots* receiver)
        : m_list(std::move(list)), m_receiver(receiver) {}
    virtual ~Connection() = default;

    const std::shared_ptr<ConnectionList>& list() const { return m_list; }

protected:
    void checkThread();

private:
    friend class ConnectionList;

    const std::shared_ptr<ConnectionList> m_list;
    const has_slots* const m_receiver;
    std::shared_ptr<Connection> m_next;
    std::atomic<bool> m_connected = true;
    std::atomic<uint32_t> m_firstThread = 0;
};

// The connections of one signal, in their order, and which of their slots run at the moment.
//
// List and connections hold each other until the signal dies. Afterwards they last as long as an
// emission or a queued call needs them.
class ConnectionList {
    // Stands on the stack of whoever calls slots. An emission names the next connection here and
    // then looks whether it still stands; disconnecting marks the connection and then looks here.
    // So one of the two sees the other.
    struct Caller {
        std::atomic<Connection*> connection = nullptr;
        const std::thread::id thread = std::this_thread::get_id();
        Caller* next = nullptr;
    };

public:
    // Goes through the connections that stand when it begins. The list may be gone after it.
    class Emission {
    public:
        explicit Emission(ConnectionList& list);
        ~Emission();
        Emission(const Emission&) = delete;
        Emission& operator=(const Emission&) = delete;

        Connection* first() const { return m_caller.connection.load(std::memory_order_relaxed); }
        Connection* next() {
            Connection* connection = first();
            do {
                if (connection == m_last || m_list.m_abandoned)
                    return nullptr;
                const Connection* previous = std::exchange(connection, connection->m_next.get());
                m_caller.connection = connection;
                if (!previous->m_connected) [[unlikely]]
                    m_list.wakeWaiting();
            } while (!connection->m_connected);
            return connection;
        }

    private:
        ConnectionList& m_list;
        Caller m_caller;
        const Connection* m_last;
    };

    // A call that comes from a queue. False when it comes too late.
    class QueuedCall {
    public:
        explicit QueuedCall(Connection& connection);
        ~QueuedCall();
        QueuedCall(const QueuedCall&) = delete;
        QueuedCall& operator=(const QueuedCall&) = delete;

        explicit operator bool() const { return m_connected; }

    private:
        ConnectionList& m_list;
        Caller m_caller;
        bool m_connected;
    };

    size_t count() const { return m_count.load(std::memory_order_relaxed); }
    void add(std::shared_ptr<Connection> connection);
    // These wait for a slot that runs on another thread.
    void disconnect(const std::weak_ptr<Connection>& which);
    void disconnect(const has_slots* receiver);
    // True when the slot can't run any more. All it did is visible to the caller then, which
    // expired() alone doesn't promise.
    bool isOver(const std::weak_ptr<Connection>& connection);
    // The signal is gone: emissions stop, but what they have queued still arrives.
    void abandon();

private:
    using Dead = std::vector<std::shared_ptr<Connection>>;

    void enter(Caller& caller);
    void leave(Caller& caller);
    bool runsElsewhere(const Connection& connection) const;
    void wakeWaiting();
    Dead takeDead();

    std::mutex m_mutex;
    std::condition_variable m_callEnded;
    std::shared_ptr<Connection> m_first;
    Connection* m_last = nullptr;
    std::atomic<size_t> m_count = 0;
    std::atomic<bool> m_abandoned = false;
    Caller* m_callers = nullptr;
    int m_emissions = 0;     // nothing leaves the list meanwhile
    bool m_hasDead = false;  // something is to leave it
};

}  // namespace detail
}  // namespace signals
