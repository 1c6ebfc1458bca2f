#pragma once

#include <optional>
#include <string>

#include "accounts/domain_watch.h"
#include "agent/button/service.h"
#include "agent/core/harlen_client_direct.h"
#include "agent/remote/harlen_client_proxied_server.h"
#include "agent/remote/proxied_proxy_gui_client.h"
#include "app/application_context.h"
#include "runtime/call_threads.h"
#include "runtime/context.h"

namespace dharl {

// The agent of this process, with all that belongs to it: its queue, its ways to the appliance, and
// the pipe on which the other processes of the installation reach it. There is one at a time.
//
//     Instance agent(endpoint, settings, proxySettings, Instance::Kind::Service);
//     return agent.exec();
//
// The constructor may wait minutes for the appliance.
class Instance {
public:
    enum class Kind {
        Service,
        Combined,  // has its user interface in the same process
    };

    // The stores have to outlive it.
    Instance(const std::string& endpoint, AConfigDB& settings, AConfigDB& proxySettings, Kind kind);
    Instance(const Instance&) = delete;
    Instance& operator=(const Instance&) = delete;

    // Runs the agent until it is told to end, and returns the exit code. Throws Uninstall and
    // Respawn when that is what the agent wants.
    int exec();

    // For any thread. One that is still being made hears of it when it runs.
    static void quit(int exitCode);        // without an agent: the next one ends before it is made
    static void setEnabled(bool enabled);  // without an agent nothing happens

private:
    // Lets other threads find the agent.
    struct Presence {
        explicit Presence(Instance& instance);
        ~Presence();
    };

    void loadLanguage();
    void connectSignals();
    void listen(const std::string& endpoint);
    void onUninstalled(const std::string& reason);
    void onTerminateForUpgrade();
    void launchSession(const std::string& link);
    void onFarewell();

    const Kind m_kind;
    ev::RunnableContext m_context;
    const Presence m_presence{*this};
    dato::rp::Server m_server{m_context};
    std::optional<ProxiedProxyGUIClient> m_proxyPrompt;
    CFennorConnectionFactory m_factory;
    ApplicationContext m_application;
    HarlenClientDirect m_agent;
    std::optional<harlen::CallbackButtonService> m_callbackButton;
    HarlenClientProxiedServer m_shown{m_agent, m_server};
    harlen::remote::Offer m_offer{m_server};
    CallThreads m_links{"links"};
    DomainWatch m_domain{m_context};
    bool m_isFarewellSaid = false;  // somebody else removes the agent
    ev::Timer m_rest{m_context, 60'000};
    signals::has_slots m_slots;  // last
};

}  // namespace dharl
