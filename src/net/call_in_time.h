#pragma once

#include <chrono>
#include <future>
#include <optional>
#include <string_view>

#include "runtime/thread.h"

namespace net {

// Makes a call that can't be cancelled, such as one that asks DNS or Kerberos, and returns what it
// returned. Nothing when it takes longer, or this thread is asked to stop: then the call is left to
// end by itself, so it must hold all that it uses.
template <class Call>
auto callInTime(std::string_view name, std::chrono::milliseconds limit, Call call) {
    std::packaged_task<std::invoke_result_t<Call>()> task(std::move(call));
    auto result = task.get_future();
    CThread thread;
    thread.start(name, std::move(task));
    if (thread.wait({limit, &AThread::current().stopFlag()}))
        return std::optional(result.get());
    thread.abandon();
    return decltype(std::optional(result.get()))();
}

}  // namespace net
