#pragma once

#include <concepts>
#include <future>
#include <thread>
#include <type_traits>

namespace host {

// Makes a call that may take for ever, such as a look at a disk whose driver hangs, on a thread of
// its own. Nobody can end that thread, so don't call again what hasn't answered yet. It may outlive
// `main`: the call owns what it needs.
template <std::invocable Call>
std::future<std::invoke_result_t<Call>> callAside(Call call) {
    std::packaged_task<std::invoke_result_t<Call>()> task(std::move(call));
    auto answer = task.get_future();
    std::thread(std::move(task)).detach();
    return answer;
}

template <class Future>
bool isAnswered(const Future& answer) {
    return answer.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
}

}  // namespace host
