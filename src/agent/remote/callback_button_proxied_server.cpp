#include "agent/remote/callback_button_proxied_server.h"

#include <algorithm>

#include "runtime/clocks.h"
#include "runtime/thread.h"

namespace harlen {

using namespace remote;

namespace {

// Stops the thread of a call when its caller has gone, and shortly before he gives up, so that he
// still hears why it failed.
class CallerWatch {
public:
    explicit CallerWatch(TransportServerIPC& transport)
        : m_timer(transport.context().createTimer()) {
        AThread& thread = AThread::current();
        const auto& request = dato::rp::Server::currentInvokation().request;
        transport.eventClientDisconnected.connect(
            &m_slots, [&thread, caller = *request.actor->clientId](int client) {
                if (client == caller)
                    thread.requestStop();
            });
        if (!*request.wantResponse)
            return;
        const int64_t passed = (clocks::monotonicMicroseconds() - request.receivedAt) / 1000;
        m_timer->setSingleShot(true);
        m_timer->eventFired.connect(&m_slots, [&thread] { thread.requestStop(); });
        m_timer->restart(int(std::max<int64_t>(*request.timeout_ms - passed, 0) * 9 / 10));
    }

private:
    const std::unique_ptr<ev::Timer> m_timer;
    signals::has_slots m_slots;  // last
};

}  // namespace

CallbackButtonProxiedServer::CallbackButtonProxiedServer(CallbackButton& button,
                                                         dato::rp::Server& server)
    : m_offer(server) {
    const auto offer = [&]<class Result, class... Texts>(
                           const auto& name, Result (CallbackButton::*function)(Texts...)) {
        m_offer.function(
            name,
            [&, function](const auto&... texts) {
                const CallerWatch watch(server.transport());
                return (button.*function)(texts...);
            },
            &m_threads);
    };
    offer(names::behavior, &CallbackButton::behavior);
    offer(names::submitDirect, &CallbackButton::submitDirect);
    offer(names::submitAccessKey, &CallbackButton::submitAccessKey);
    offer(names::submitFrontendSurvey, &CallbackButton::submitFrontendSurvey);
    offer(names::fetchRDF, &CallbackButton::fetchRDF);
}

}  // namespace harlen
