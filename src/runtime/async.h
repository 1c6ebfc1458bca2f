#pragma once

#include <chrono>
#include <functional>
#include <future>
#include <memory>
#include <string>

#include "runtime/context.h"
#include "runtime/task.h"

namespace ev {

class AsyncInterface {
public:
    virtual ~AsyncInterface() = default;
    // The callback won't run. The function goes on by itself, asked to stop.
    virtual void cancel() = 0;
    // Likewise, but waits for the function to return.
    virtual void cancelAndWait() = 0;
    virtual bool isDone() const = 0;
};

// The part of ev::Async that doesn't depend on the type of the result.
class AsyncCall : public AsyncInterface {
public:
    // `run` makes the call and returns what delivers its result.
    AsyncCall(ContextInterface& context, std::function<Task()> run, Task timedOut,
              std::chrono::milliseconds timeout, std::string name);
    ~AsyncCall() override;

    void cancel() override;
    void cancelAndWait() override;
    bool isDone() const override;

private:
    class Worker;
    std::unique_ptr<Worker> m_worker;
};

// Makes one slow call on a thread of its own and brings the result back to the context's thread:
//
//     m_fetch = std::make_unique<ev::Async<Behavior>>(
//         context, [=] { return button.behavior(id); },
//         [this](std::future<Behavior> result) { show(result.get()); }, 30s);
//
// get() throws what the function threw. After the time-out (zero: none) the future is empty,
// valid() is false, and the function is left to end by itself. So it may outlive its maker and
// must hold all that it uses. The callback never runs once the Async has been destroyed, which
// is for the context's thread.
template <class T>
class Async : public AsyncCall {
public:
    Async(ContextInterface& context, std::function<T()> function,
          std::function<void(std::future<T>)> callback, std::chrono::milliseconds timeout,
          std::string name = {})
        : AsyncCall(
              context,
              [function = std::move(function), callback]() -> Task {
                  std::packaged_task<T()> call(function);
                  call();
                  return [callback, result = call.get_future()]() mutable {
                      callback(std::move(result));
                  };
              },
              [callback] { callback({}); }, timeout, std::move(name)) {}
};

}  // namespace ev
