#include "agent/remote/harlen_client_proxied.h"

namespace names = harlen::remote::names;

HarlenClientProxied::HarlenClientProxied(dato::rp::Client& client)
    : m_state(client, names::state, HarlenClientState::Disconnected),
      m_connectionType(client, names::connectionType, HarlenClientConnectionType::Active),
      m_passiveAvailable(client, names::passiveAvailable, false),
      m_description(client, names::description, ""),
      m_vorlaNotificationEnabled(client, names::vorlaNotificationEnabled, true),
      m_vorlaAuthorizationEnabled(client, names::vorlaAuthorizationEnabled, true),
      m_vorlaScheduleEnabled(client, names::vorlaScheduleEnabled, true),
      m_enableAction(client),
      m_connectNowAction(client),
      m_detectProxyAction(client),
      m_uninstallAction(client),
      m_mirror(client),
      m_submitConsoleStats(m_mirror.function(names::submitConsoleStats)),
      m_requestSendStats(m_mirror.function(names::requestSendStats)) {
    m_mirror.event(names::consoleStatsRequested, eventConsoleStatsRequested);
    m_mirror.event(names::farewell, eventFarewell);
}
