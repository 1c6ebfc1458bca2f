#pragma once

#include <memory>

#include "runtime/context.h"
#include "runtime/thread.h"

// Keeps what the machine knows of its domain up to date: asks when it is made, and each hour then.
// On a machine without a domain it has no thread, and starts one when that joins one.
class DomainWatch {
public:
    // Has to live on the context's thread.
    explicit DomainWatch(ev::ContextInterface& context);

private:
    void look();

    const std::unique_ptr<ev::Timer> m_timer;
    signals::has_slots m_slots;
    CThread m_thread;  // last
};
