#include "agent/remote/proxied_proxy_gui_server.h"

#include <algorithm>

#include "platform/environment.h"

namespace names = harlen::remote::names;

namespace {

bool canUserAnswer() {
    return !CEnvironmentUser::IsSessionIdle() && !CEnvironmentUser::IsWindowsSessionLocked() &&
           !CEnvironmentUser::IsLoginScreenActive();
}

}  // namespace

ProxiedProxyGUIServer::ProxiedProxyGUIServer(dato::rp::Client& client, ProxyGUI& gui)
    : m_mirror(client) {
    m_mirror.value(names::proxyCredentialsWanted,
                   [&gui, answer = m_mirror.function(names::giveProxyCredentials)](
                       int seconds, const std::string& proxy) {
                       if (!canUserAnswer())
                           return;
                       const host::Waiting waiting({std::chrono::seconds(std::max(seconds, 0))});
                       const auto credential = gui.getCredentials(proxy, waiting.rest());
                       // A no that comes too late would be one to the service's next question.
                       if (credential || !waiting.over())
                           answer(credential);
                   });
}
