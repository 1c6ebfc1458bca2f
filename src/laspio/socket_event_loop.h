#pragma once

#include <atomic>
#include <cstddef>
#include <memory>
#include <unordered_map>
#include <vector>

#include "laspio/connection.h"
#include "runtime/context.h"
#include "socket/socket_waiter.h"

namespace laspio {

// The queue of a loop's thread: whatever is posted ends the loop's wait for sockets.
class SELRunnableContext : public ev::RunnableContext {
public:
    explicit SELRunnableContext(CMassSocketWaiter& waiter) : m_waiter(waiter) {}
    ~SELRunnableContext() override { retire(); }

    void enqueue(Task run) override;

protected:
    void scheduleDelayedCallback(int64_t milliseconds) override;

private:
    CMassSocketWaiter& m_waiter;
};

// Serves any number of connections on one thread, that of run(). Other threads may call stop(),
// isRunning() and runnableContext(), whose queue brings work to the loop's thread.
class SocketEventLoop {
public:
    SocketEventLoop();
    ~SocketEventLoop();
    SocketEventLoop(const SocketEventLoop&) = delete;
    SocketEventLoop& operator=(const SocketEventLoop&) = delete;

    // One without a socket is destroyed at once.
    void addConnection(std::unique_ptr<Connection> connection);
    // Destroys it; while one of its handlers is being stepped, after that step.
    void removeConnection(Connection& connection);
    void removeAllConnections();
    size_t connectionCount() const { return m_connections.size(); }

    // Asks for a step of that connection.
    void trigger(Connection& connection);

    // Until stop() is called, also when there is no connection. All connections are destroyed then.
    // It forgets a stop() that came before it; one that mustn't be lost is posted as an event.
    void run();
    void stop();
    bool isRunning() const { return m_isRunning; }

    ev::ContextInterface& runnableContext() { return m_context; }

private:
    int waitingTime() const;
    void serveSockets();
    void stepTriggered();
    void step(Connection& connection);
    void updateInterest(Connection& connection);

    CMassSocketWaiter m_waiter;
    SELRunnableContext m_context;
    std::unordered_map<Connection*, std::unique_ptr<Connection>> m_connections;
    CMassSocketWaiter::Result m_ready;
    std::vector<Connection*> m_triggered;   // for the next round
    std::vector<Connection*> m_stepped;     // in this one; null when removed meanwhile
    Connection* m_current = nullptr;        // whose step runs
    std::unique_ptr<Connection> m_leaving;  // it, when it has been removed
    std::atomic<bool> m_isStopped = true;
    std::atomic<bool> m_isRunning = false;
};

}  // namespace laspio
