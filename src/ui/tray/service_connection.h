#pragma once

#include <optional>
#include <string>

#include "agent/remote/harlen_client_proxied.h"
#include "agent/remote/proxied_proxy_gui_server.h"
#include "ui/proxy_gui_qt.h"

// The way of this process to the service and the agent in it. For the service it asks the user for
// the credentials of proxies.
class ServiceConnection {
public:
    // Returns when the service answers, and throws when it doesn't. It may have been halted, so
    // don't keep a window waiting.
    static void findOut(const std::string& endpoint);

    // Throws when the service doesn't answer. From then on this process speaks its language, as
    // texts of both stand side by side.
    ServiceConnection(ev::ContextInterface& context, const std::string& endpoint);

    HarlenClientProxied& agent() { return *m_agent; }
    signals::signal<> eventLanguageChanged;

    // True when the connection has ended, and nothing here runs any more: as long as a question to
    // the user is open, the call that asks it stands below on the stack.
    bool isOver() const { return !m_isConnected && !m_prompt.isAsking(); }

private:
    void adoptLanguage();

    TransportClientIPC m_transport;
    dato::rp::Client m_client{m_transport};
    ProxyGUIQT m_prompt;
    std::optional<ProxiedProxyGUIServer> m_promptServer;  // none: the service never asks
    std::optional<HarlenClientProxied> m_agent;
    harlen::remote::Mirror m_mirror{m_client};
    bool m_isConnected = true;
    signals::has_slots m_slots;
};
