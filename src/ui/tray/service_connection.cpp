#include "ui/tray/service_connection.h"

ServiceConnection::ServiceConnection(ev::ContextInterface& context, const std::string& endpoint)
    : m_transport(context) {
    m_transport.eventDisconnected.connect(&m_slots, [this] {
        m_isConnected = false;
        m_prompt.cancel();
    });
    m_transport.connect(endpoint);
    try {
        m_promptServer.emplace(m_client, m_prompt);
    } catch (const std::exception&) {
    }
    m_agent.emplace(m_client);
}
