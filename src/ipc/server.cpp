#include "ipc/server.h"

#include <optional>
#include <stdexcept>
#include <utility>

#include "host/pipe.h"
#include "ipc/client.h"
#include "log/log.h"
#include "platform/path.h"

namespace ipc {

namespace {

constexpr std::chrono::milliseconds pauseAfterFailure(500);

using Listener = std::optional<host::PipeListener>;

// Nothing where the system can't give it now, as on a disk that has become read-only.
Listener openListener(const std::string& name, const host::AccessRule& rule) {
    Listener listener;
    host::ErrorCode error = host::Error::None;
    // An earlier server may still be about to end.
    const host::Wait wait{std::chrono::seconds(5), &AThread::current().stopFlag()};
    host::waitUntil(wait, [&](auto) {
        auto opened = host::PipeListener::open(name, rule);
        error = opened.code();
        if (opened)
            listener = *std::move(opened);
        else
            LOG(UTIL, ERROR) << "Failed to create named pipe instance. Status: " << error << ".";
        return error != host::Error::NotAllowed || !interruptibleSleep(pauseAfterFailure);
    });
    if (error == host::Error::NotAllowed)
        throw std::runtime_error("ipc::Server -- failed to get to the listening stage");
    return listener;
}

void handOver(host::Pipe pipe, const Server::StreamHandler& handler) {
    constexpr auto log = [](const char* what) {
        LOG(UTIL, ERROR) << "exception caught in ipc server connection handler -- " << what
                         << " -- continuing to listen";
    };
    try {
        handler(std::make_unique<MessageStream>(std::move(pipe), MessageStream::Side::Server));
    } catch (const std::exception& error) {
        log(error.what());
    } catch (...) {
        log("unknown");
    }
}

void acceptClients(host::PipeListener& listener, const Server::StreamHandler& handler) {
    const AThread& self = AThread::current();
    LOG(UTIL, DBG1) << "ipc::Server::listen: Server listener thread running";
    const std::stop_callback wakeWhenStopped(self.stopToken(), [&] { listener.close(); });
    while (!self.isStopRequested()) {
        auto pipe = listener.accept({});
        if (pipe) {
            LOG(UTIL, DBG1) << "ipc::Server::listen: Detected named pipe connection. Creating "
                               "client object.";
            handOver(*std::move(pipe), handler);
        } else if (pipe.code() != host::Error::Cancelled) {
            LOG(UTIL, ERROR) << "Error connecting to named pipe instance. Status: " << pipe.code()
                             << ".";
            interruptibleSleep(pauseAfterFailure);
        }
    }
    LOG(UTIL, DBG1) << "ipc::Server::listen: Server listener thread finished";
}

}  // namespace

void Server::listen(const std::string& name, const FilePerms& perms, StreamHandler handler) {
    if (m_thread.isRunning())
        throw std::runtime_error("ipc::Server -- already listening");
    const std::string pipe = pipeName(name);
    m_thread.start("ipc-lstn:" + CPath(name).getFileName(),
                   [listener = openListener(pipe, perms.rule()), pipe, rule = perms.rule(),
                    handler = std::move(handler)]() mutable {
                       while (!listener && interruptibleSleep(pauseAfterFailure)) {
                           if (auto opened = host::PipeListener::open(pipe, rule))
                               listener = *std::move(opened);
                       }
                       if (listener)
                           acceptClients(*listener, handler);
                   });
}

void Server::close() {
    m_thread.requestStop();
    m_thread.wait({std::chrono::seconds(8)});
}

}  // namespace ipc
