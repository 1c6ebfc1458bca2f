#pragma once

#include <concepts>
#include <future>
#include <optional>
#include <thread>
#include <type_traits>

#include "host/wait.h"

namespace host {

// Makes a call that may take for ever, on a thread of its own: a look at a disk whose driver hangs,
// a question to a silent server.
//
//     auto name = callAside([address] { return lookUp(address); });
//     const auto found = answerOf(name, Wait{5s});
//
// Nobody can end that thread, so don't call again what hasn't answered yet. It may outlive `main`:
// the call owns what it needs.
template <std::invocable Call>
std::future<std::invoke_result_t<Call>> callAside(Call call) {
    std::packaged_task<std::invoke_result_t<Call>()> task(std::move(call));
    auto answer = task.get_future();
    std::thread(std::move(task)).detach();
    return answer;
}

// What the call has returned or thrown. Nothing: it still goes on, and may be asked again.
template <class Answer>
std::optional<Answer> answerOf(std::future<Answer>& call, const Waiting& waiting) {
    const ErrorCode over = waitUntil(waiting, [&](std::chrono::milliseconds slice) {
        return call.wait_for(slice) == std::future_status::ready;
    });
    return over ? std::nullopt : std::optional<Answer>(call.get());
}

template <class Future>
bool isAnswered(const Future& answer) {
    return answer.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
}

}  // namespace host
