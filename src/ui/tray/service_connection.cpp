#include "ui/tray/service_connection.h"

#include "log/log.h"
#include "ui/application.h"

namespace names = harlen::remote::names;

void ServiceConnection::findOut(const std::string& endpoint) {
    ev::RunnableContext context;  // never runs, as nothing but the answer is wanted
    TransportClientIPC transport(context);
    transport.connect(endpoint);
    dato::rp::Client client(transport);
    harlen::remote::Mirror(client).event(names::farewell, [] {});
}

ServiceConnection::ServiceConnection(ev::ContextInterface& context, const std::string& endpoint)
    : m_transport(context) {
    m_transport.eventDisconnected.connect(&m_slots, [this] {
        m_isConnected = false;
        m_prompt.cancel();
    });
    m_transport.connect(endpoint);
    try {
        m_promptServer.emplace(m_client, m_prompt);
    } catch (const dato::rp::NoSuchPublish&) {
    }
    m_agent.emplace(m_client);
    adoptLanguage();
    try {
        m_mirror.event(names::languageChanged, [this] {
            adoptLanguage();
            eventLanguageChanged.emit();
        });
    } catch (const dato::rp::NoSuchPublish&) {  // a service of an earlier version
    }
}

void ServiceConnection::adoptLanguage() {
    try {
        const auto [locale, pack] = m_mirror.function(names::language)();
        if (!pack.empty())
            HarlApplication::speak(locale, pack);
    } catch (const std::exception& error) {
        LOG(HARLEN_CLIENT, WARNING) << "can't speak the service's language -- " << error.what();
    }
}
