/*
 * Opens a named pipe and hands each client to a handler, one after the other, on a thread of its
 * own. listen() checks the access rule and makes the first attempt to open on the caller's thread,
 * so those failures reach the caller; the new thread goes on trying if there is no listener yet,
 * and then accepts clients. A stop request closes the listener, which wakes the thread from its
 * wait.
 */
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

// For whoever has logged on, where the caller has no rule.
constexpr std::string_view usualRule =
    "D:(D;OICI;GA;;;BG)(D;OICI;GA;;;AN)(A;OICI;GRGWGX;;;AU)(A;OICI;GA;;;BA)(A;OICI;GA;;;LA)"
    "(A;OICI;GA;;;SY)";

host::AccessRule ruleOf(const FilePerms& perms) {
    std::string text = perms.expandSid(true);
    // No text from the caller means the usual rule. A text that can't be parsed makes listen()
    // throw before a thread is started.
    if (text.empty())
        text = usualRule;
    LOG(UTIL, DBG2) << "util::NamedPipeServer::CreateACL - SDL: " << text;
    const auto rule = host::AccessRule::parse(text);
    if (!rule) {
        LOG(UTIL, ERROR) << "Failed to convert String to SD. Status: " << rule.code() << ".";
        throw std::runtime_error("Initialization failed for NamedPipeServer");
    }
    return *rule;
}

using Listener = std::optional<host::PipeListener>;

// Nothing where the system can't give it now, as on a disk that has become read-only.
Listener openListener(const std::string& name, const host::AccessRule& rule) {
    Listener listener;
    host::ErrorCode error = host::Error::None;
    // An earlier server may still be about to end.
    const host::Wait wait{std::chrono::seconds(5), &AThread::current().stopFlag()};
    // The lambda returns true to stop trying. NotAllowed is the one error worth another attempt
    // here, every half second for up to five seconds, unless the caller's own thread is told to
    // stop during the pause.
    host::waitUntil(wait, [&](auto) {
        auto opened = host::PipeListener::open(name, rule);
        error = opened.code();
        if (opened)
            listener = *std::move(opened);
        else
            LOG(UTIL, ERROR) << "Failed to create named pipe instance. Status: " << error << ".";
        return error != host::Error::NotAllowed || !interruptibleSleep(pauseAfterFailure);
    });
    // Still NotAllowed after the wait, so the caller is told. Other errors give an empty listener,
    // and the server's thread goes on from there.
    if (error == host::Error::NotAllowed)
        throw std::runtime_error("ipc::Server -- failed to get to the listening stage");
    return listener;
}

void handOver(host::Pipe pipe, const Server::StreamHandler& handler) {
    constexpr auto log = [](const char* what) {
        LOG(UTIL, ERROR) << "exception caught in ipc server connection handler -- " << what
                         << " -- continuing to listen";
    };
    // Nothing may get out of here, as it would end the loop in acceptClients() and with it the
    // service for later clients.
    try {
        handler(std::make_unique<MessageStream>(std::move(pipe), MessageStream::Side::Server));
    } catch (const std::exception& error) {
        log(error.what());
    } catch (...) {
        log("unknown");
    }
}

void acceptClients(host::PipeListener& listener, const Server::StreamHandler& handler) {
    TRACE(UTIL, DBG1, "util::NamedPipeServer::listen");
    const AThread& self = AThread::current();
    LOG(UTIL, DBG1) << "util::NamedPipeServer::listen: Server listener thread running";
    // accept() below waits without limit, so a stop has to close the listener to wake it. If the
    // stop was requested earlier, the callback runs right here.
    const std::stop_callback wakeWhenStopped(self.stopToken(), [&] { listener.close(); });
    while (!self.isStopRequested()) {
        // A first look without waiting shows whether a client was there already; the log tells the
        // two cases apart as (1) and (2).
        auto pipe = listener.accept({std::chrono::milliseconds(0)});
        const bool hasToWait = pipe.code() == host::Error::TimedOut;
        if (hasToWait) {
            LOG(UTIL, DBG4) << "util::NamedPipeServer::listen: waiting for connection";
            pipe = listener.accept({});
            LOG(UTIL, DBG4) << "util::NamedPipeServer::listen: done waiting for connection -- "
                            << pipe.code();
        }
        if (pipe) {
            LOG(UTIL, DBG1) << "util::NamedPipeServer::listen: Detected named pipe connection. "
                               "Creating client object. "
                            << (hasToWait ? "(2)" : "(1)");
            // Runs on this thread, so the next client isn't accepted until the handler returns.
            handOver(*std::move(pipe), handler);
        } else if (pipe.code() == host::Error::Cancelled) {
            // No break is needed: the loop's condition sees the stop request.
            LOG(UTIL, DBG1) << "util::NamedPipeServer::listen: Detected thread cancelled, exiting.";
        } else {
            LOG(UTIL, ERROR) << "Error connecting to named pipe instance. Status: " << pipe.code()
                             << ".";
            // Keeps a lasting error from filling the log in a tight loop; a stop cuts the pause
            // short.
            interruptibleSleep(pauseAfterFailure);
        }
    }
    LOG(UTIL, DBG1) << "util::NamedPipeServer::listen: Server listener thread finished";
}

}  // namespace

void Server::listen(const std::string& name, const FilePerms& perms, StreamHandler handler) {
    if (m_thread.isRunning())
        throw std::runtime_error("ipc::Server -- already listening");
    const std::string pipe = pipeName(name);
    const host::AccessRule access = ruleOf(perms);
    // The captures are evaluated before the thread starts, so openListener() runs and throws on
    // the caller's thread, and clients can connect once listen() returns. The lambda is mutable
    // because it may fill in the listener later.
    m_thread.start("ipc-lstn:" + CPath(name).getFileName(),
                   [listener = openListener(pipe, access), pipe, rule = access,
                    handler = std::move(handler)]() mutable {
                       // Goes on without a time limit and whatever the error, until the name can
                       // be had or a stop ends the pause. The listener may thus still be empty
                       // afterwards.
                       while (!listener && interruptibleSleep(pauseAfterFailure)) {
                           if (auto opened = host::PipeListener::open(pipe, rule))
                               listener = *std::move(opened);
                       }
                       if (listener)
                           acceptClients(*listener, handler);
                   });
}

void Server::close() {
    // The request closes the listener by the callback in acceptClients(). The thread may still be
    // busy in a handler, hence the limited wait.
    m_thread.requestStop();
    m_thread.wait({std::chrono::seconds(8)});
}

}  // namespace ipc
