#include "ipc/client.h"

#include <algorithm>

#include "runtime/thread.h"

namespace ipc {

using std::chrono::milliseconds;

std::string pipeName(std::string_view endpoint) {
    std::string name(endpoint);
    std::replace_if(name.begin(), name.end(), [](char c) { return c == ':' || c == '\\'; }, '-');
    return name;
}

std::unique_ptr<MessageStream> connect(std::string_view endpoint, milliseconds timeout) {
    const std::string name = pipeName(endpoint);
    std::unique_ptr<MessageStream> stream;
    const host::Wait wait{timeout, &AThread::current().stopFlag()};
    host::waitUntil(wait, [&](milliseconds slice) {
        auto pipe = host::Pipe::connect(name);
        if (pipe)
            stream = std::make_unique<MessageStream>(*std::move(pipe), MessageStream::Side::Client);
        else if (pipe.code() != host::Error::Busy)
            throw ClientOpenException(pipe.code());
        else
            interruptibleSleep(std::min(slice, milliseconds(25)));
        return stream != nullptr;
    });
    if (!stream)
        throw ClientBusyException();
    return stream;
}

}  // namespace ipc
