#include "ipc/server.h"

#include <stdexcept>
#include <utility>

#include "host/pipe.h"
#include "ipc/client.h"
#include "log/log.h"
#include "platform/path.h"

namespace ipc {

namespace {

// An earlier server may still be about to end.
host::PipeListener openListener(const std::string& name, const host::AccessRule& rule) {
    const host::Waiting waiting({std::chrono::seconds(5)});
    while (true) {
        auto listener = host::PipeListener::open(name, rule);
        if (listener)
            return *std::move(listener);
        LOG(UTIL, ERROR) << "Failed to create named pipe instance. Status: " << listener.code()
                         << ".";
        if (!interruptibleSleep(std::chrono::milliseconds(500)) || waiting.over())
            throw std::runtime_error("ipc::Server -- failed to get to the listening stage");
    }
}

void acceptClients(host::PipeListener& listener, const Server::StreamHandler& handler) {
    constexpr host::ErrorCode cancelled = 1223;
    const AThread& self = AThread::current();
    LOG(UTIL, DBG1) << "ipc::Server::listen: Server listener thread running";
    while (!self.isStopRequested()) {
        auto pipe = listener.accept({std::chrono::milliseconds(-1), &self.stopFlag()});
        if (!pipe) {
            if (pipe.code() != cancelled) {
                LOG(UTIL, ERROR) << "Error connecting to named pipe instance. Status: "
                                 << pipe.code() << ".";
                interruptibleSleep(std::chrono::milliseconds(500));
            }
            continue;
        }
        LOG(UTIL, DBG1) << "ipc::Server::listen: Detected named pipe connection. Creating client "
                           "object.";
        try {
            handler(std::make_unique<MessageStreamWithCloseSignaling>(*std::move(pipe)));
        } catch (const std::exception& error) {
            LOG(UTIL, ERROR) << "exception caught in ipc server connection handler -- "
                             << error.what() << " -- continuing to listen";
        }
    }
    LOG(UTIL, DBG1) << "ipc::Server::listen: Server listener thread finished";
}

}  // namespace

void Server::listen(const std::string& name, const FilePerms& perms, StreamHandler handler) {
    const std::lock_guard lock(m_mutex);
    if (m_thread.isRunning())
        throw std::runtime_error("ipc::Server -- already listening");
    m_thread.start("ipc-lstn:" + CPath(name).getFileName(),
                   [listener = openListener(pipeName(name), perms.rule()),
                    handler = std::move(handler)]() mutable { acceptClients(listener, handler); });
    m_name = name;
}

void Server::listen(const std::string& name, const FilePerms& perms, DeliveryStreamHandler handler,
                    ev::ContextInterface* context) {
    const std::string tag = "s:" + CPath(name).getFileName();
    listen(name, perms,
           [context, tag, handler = std::move(handler)](std::unique_ptr<MessageStream> stream) {
               handler(std::make_unique<MessageDeliveryStream>(std::move(stream), context, tag));
           });
}

std::string Server::name() const {
    const std::lock_guard lock(m_mutex);
    return m_name;
}

void Server::close() {
    const std::lock_guard lock(m_mutex);
    m_thread.requestStop();
    m_thread.wait({std::chrono::seconds(8)});
    m_name.clear();
}

}  // namespace ipc
