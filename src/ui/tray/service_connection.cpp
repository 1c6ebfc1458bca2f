#include "ui/tray/service_connection.h"

#include "log/log.h"
#include "nls/translator.h"

void ServiceConnection::findOut(const std::string& endpoint) {
    ev::RunnableContext context;  // never runs, as nothing but the answer is wanted
    TransportClientIPC transport(context);
    transport.connect(endpoint);
    dato::rp::Client client(transport);
    harlen::remote::Mirror(client).event(harlen::remote::names::farewell, [] {});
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
}

void ServiceConnection::adoptLanguage() {
    try {
        const auto [locale, pack] =
            harlen::remote::Mirror(m_client).function(harlen::remote::names::language)();
        if (!pack.empty())
            currentTranslator().LoadRDF(pack, locale, true, false);
    } catch (const std::exception& error) {
        LOG(HARLEN_CLIENT, WARNING) << "can't speak the service's language -- " << error.what();
    }
}
