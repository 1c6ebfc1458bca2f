#pragma once

#include <functional>

#include "dato/io/message.h"
#include "runtime/context.h"

namespace dato::io {

// Actors that stand for no user.
struct PredefinedActors {
    const Actor self, null, system;
};
const PredefinedActors& predefinedActors();

// Whom the instances of this process stand for, unless they say otherwise: nobody. To be changed
// before other threads run.
Actor& defaultActor();

// A thread of this process that takes part in messages.
//
// While it waits for the answer to one it serves nobody. When it waits for itself so, or two wait
// for each other, none would ever get its answer. That is a fault of the program, and ends it at
// once with a report of where it was. Other processes' waits aren't known here.
class Instance {
public:
    explicit Instance(ev::ContextInterface& contextOfThread) : context(contextOfThread) {}
    Instance(const Instance&) = delete;
    Instance& operator=(const Instance&) = delete;

    ev::ContextInterface& context;
    Actor actor = defaultActor();

    // For as long as the calling thread waits for the answer to that message.
    class Wait {
    public:
        Wait(const Instance& instance, const Message& request);
        ~Wait();
        Wait(const Wait&) = delete;
        Wait& operator=(const Wait&) = delete;

    private:
        const ev::Queue* const m_thread;  // null when it isn't the instance's
    };

    // A message of this process has come, which the instance's thread is to serve.
    void checkDeadlock(const Message& request) const;
    // It has done so, or has left it to another thread.
    static void endService(const Message& request);

    // What happens instead of the program's end.
    static void setDeadlockHandler(std::function<void()> handler);
};

}  // namespace dato::io
