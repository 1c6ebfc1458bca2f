#pragma once

#include <memory>
#include <string>

#include "runtime/call_delegator.h"

// Makes each call on a thread of its own, so that a slow one delays no other.
//
// The destructor asks the threads to stop and waits for them. It is a late member.
class CallThreads : public CallDelegator {
public:
    explicit CallThreads(std::string name);
    ~CallThreads() override;

    std::shared_ptr<Handle> handle() const override;

private:
    class Threads;
    const std::shared_ptr<Threads> m_threads;
};
