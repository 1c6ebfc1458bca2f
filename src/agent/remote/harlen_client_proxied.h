#pragma once

#include "agent/remote/proxied_action.h"
#include "agent/remote/proxied_state.h"

// The service's agent as a process of the user has it, over the service's
// HarlenClientProxiedServer.
//
//     TransportClientIPC transport(context);
//     transport.connect(endpoint);
//     dato::rp::Client client(transport);
//     HarlenClientProxied agent(client);    // on the context's thread
//
// To make one takes thirty calls to the service. If one fails its error comes out, and nothing
// stays behind. When the connection ends, the states and actions keep what they show and whatever
// asks something of the service throws: then make a new one over a new connection.
class HarlenClientProxied : public HarlenClient {
    template <class T>
    using ProxiedState = harlen::remote::ProxiedState<T>;

public:
    explicit HarlenClientProxied(dato::rp::Client& client);

    void ready() override {}  // that is between the service and its agent

    const StateBase<HarlenClientState>& state() const override { return m_state; }
    const StateBase<HarlenClientConnectionType>& connectionType() const override {
        return m_connectionType;
    }
    const StateBase<bool>& passiveAvailable() const override { return m_passiveAvailable; }
    const StateBase<std::string>& description() const override { return m_description; }
    const StateBase<bool>& vorlaNotificationEnabled() const override {
        return m_vorlaNotificationEnabled;
    }
    const StateBase<bool>& vorlaAuthorizationEnabled() const override {
        return m_vorlaAuthorizationEnabled;
    }
    const StateBase<bool>& vorlaScheduleEnabled() const override { return m_vorlaScheduleEnabled; }

    EnableAction& enableAction() override { return m_enableAction; }
    ConnectNowAction& connectNowAction() override { return m_connectNowAction; }
    DetectProxyAction& detectProxyAction() override { return m_detectProxyAction; }
    UninstallAction& uninstallAction() override { return m_uninstallAction; }

    void submitConsoleStats(const wire::HarlenClient& record) override {
        m_submitConsoleStats(record);
    }
    void requestSendStats() override { m_requestSendStats(); }

    // The service goes and wants its users' processes to end, too.
    signals::signal<> eventFarewell;

private:
    ProxiedState<HarlenClientState> m_state;
    ProxiedState<HarlenClientConnectionType> m_connectionType;
    ProxiedState<bool> m_passiveAvailable;
    ProxiedState<std::string> m_description;
    ProxiedState<bool> m_vorlaNotificationEnabled;
    ProxiedState<bool> m_vorlaAuthorizationEnabled;
    ProxiedState<bool> m_vorlaScheduleEnabled;

    harlen::remote::ProxiedEnableAction m_enableAction;
    harlen::remote::ProxiedConnectNowAction m_connectNowAction;
    harlen::remote::ProxiedDetectProxyAction m_detectProxyAction;
    harlen::remote::ProxiedUninstallAction m_uninstallAction;

    harlen::remote::Mirror m_mirror;
    const dato::rp::Call<void(const wire::HarlenClient&)> m_submitConsoleStats;
    const dato::rp::Call<void()> m_requestSendStats;
};
