#pragma once

#include <memory>
#include <utility>

#include "runtime/task.h"

// Brings calls to the thread of one event queue. Whoever is handed a delegator keeps `handle()`,
// never the object: a call that comes after the delegator's end, or that still waits in the
// queue then, is dropped with a log line.
class CallDelegator {
public:
    // Shared between the delegator and those who call through it; outlives the delegator.
    class Handle {
    public:
        virtual ~Handle() = default;
        // False on every thread once the delegator is gone.
        virtual bool isSameThread() const = 0;
        // Queues the call, also on the delegator's own thread. False when the delegator is gone.
        virtual bool defer(Task call) = 0;
    };

    virtual ~CallDelegator() = default;
    virtual std::shared_ptr<Handle> handle() const = 0;

    bool isSameThread() const { return handle()->isSameThread(); }
    bool defer(Task call) { return handle()->defer(std::move(call)); }
};
