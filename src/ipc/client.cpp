#include "ipc/client.h"

#include <algorithm>

#include "runtime/thread.h"

namespace ipc {

std::string pipeName(std::string_view endpoint) {
    std::string name(endpoint);
    std::replace_if(
        name.begin(), name.end(), [](char c) { return c == ':' || c == '\\'; }, '-');
    return name;
}

std::unique_ptr<MessageStream> connect(std::string_view endpoint) {
    constexpr host::ErrorCode busy = 231;
    constexpr int interval = 25;
    const std::string name = pipeName(endpoint);
    for (int attempts = 2000 / interval; attempts > 0; --attempts) {
        auto pipe = host::Pipe::connect(name);
        if (pipe)
            return std::make_unique<MessageStreamWithCloseSignaling>(*std::move(pipe));
        if (pipe.code() != busy)
            throw ClientOpenException(pipe.code());
        interruptibleSleep(std::chrono::milliseconds(interval));
    }
    throw ClientBusyException();
}

}  // namespace ipc
