#include "agent/remote/harlen_client_proxied_server.h"

#include "host/session.h"
#include "log/log.h"

using namespace harlen::remote;

namespace {

// Whether the user who sits at the console makes the call that is being served. Others would have
// the appliance shown what they make up.
bool isFromConsole(dato::rp::Server& server) {
    const std::string& caller = dato::rp::Server::currentInvokation().address;
    const auto present = host::presentUser();
    if (present && server.transport().peerIdentity(caller).uid == host::userId(present->user->uid))
        return true;
    LOG(HARLEN_CLIENT, WARNING) << "ignoring console stats of somebody who isn't there";
    return false;
}

}  // namespace

// The order is that in which the log has the names.
HarlenClientProxiedServer::HarlenClientProxiedServer(HarlenClient& agent, dato::rp::Server& server)
    : m_offer(server) {
    m_offer.state(names::state, agent.state());
    m_offer.state(names::connectionType, agent.connectionType());
    m_offer.state(names::passiveAvailable, agent.passiveAvailable());
    m_offer.state(names::description, agent.description());
    m_offer.state(names::vorlaNotificationEnabled, agent.vorlaNotificationEnabled());
    m_offer.state(names::vorlaAuthorizationEnabled, agent.vorlaAuthorizationEnabled());
    m_offer.state(names::vorlaScheduleEnabled, agent.vorlaScheduleEnabled());

    HarlenClient::EnableAction& enable = agent.enableAction();
    HarlenClient::ConnectNowAction& connectNow = agent.connectNowAction();
    HarlenClient::DetectProxyAction& detectProxy = agent.detectProxyAction();
    HarlenClient::UninstallAction& uninstall = agent.uninstallAction();
    m_offer.action(enable);
    m_offer.action(connectNow);
    m_offer.action(detectProxy);
    m_offer.action(uninstall);

    m_offer.command(of(enable, names::start), [&] { enable.start(); });
    m_offer.command(of(connectNow, names::startAndReport),
                    [&](bool reportResult) { connectNow.start(reportResult); });
    m_offer.event(of(connectNow, names::passiveResult), connectNow.eventPassiveResult);
    m_offer.command(of(detectProxy, names::start), [&] { detectProxy.start(); });
    m_offer.command(of(uninstall, names::start), [&] { uninstall.start(false); });

    m_offer.command(names::requestSendStats, [&] { agent.requestSendStats(); });
    m_offer.event(names::consoleStatsRequested, agent.eventConsoleStatsRequested);
    m_offer.function(names::submitConsoleStats, [&](const wire::HarlenClient& record) {
        if (isFromConsole(server))
            agent.submitConsoleStats(record);
    });
    m_offer.event(names::farewell, eventFarewell);
}
