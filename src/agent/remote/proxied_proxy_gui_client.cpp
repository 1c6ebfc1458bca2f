#include "agent/remote/proxied_proxy_gui_client.h"

#include <limits>
#include <utility>

#include "log/log.h"

namespace names = harlen::remote::names;

namespace {

int secondsOf(const host::Wait& wait) {
    if (wait.limit.count() < 0)
        return std::numeric_limits<int>::max();
    return int(std::chrono::ceil<std::chrono::seconds>(wait.limit).count());
}

}  // namespace

ProxiedProxyGUIClient::ProxiedProxyGUIClient(dato::rp::Server& server) : m_offer(server) {
    m_offer.event(names::proxyCredentialsWanted, m_wanted);
    m_offer.function(names::giveProxyCredentials,
                     [this](const auto& credential) { onAnswer(credential); });
}

std::shared_ptr<ICredential> ProxiedProxyGUIClient::getCredentials(const std::string& proxy,
                                                                   const host::Wait& wait) {
    if (std::this_thread::get_id() == m_serverThread)
        return nullptr;
    const host::Waiting waiting(wait);
    const auto turn = host::lockWithin(m_turn, waiting);
    if (!turn || m_wanted.noSubscribers())
        return nullptr;

    std::unique_lock lock(m_mutex);
    m_answer = nullptr;
    m_isWaiting = true;
    m_wanted(secondsOf(waiting.rest()), proxy);
    host::waitFor(m_answered, lock, waiting, [this] { return !m_isWaiting; });
    m_isWaiting = false;
    m_wanted.forgetLast();  // or it would be put to each user who logs on later
    return std::exchange(m_answer, nullptr);
}

void ProxiedProxyGUIClient::onAnswer(const std::shared_ptr<ICredential>& credential) {
    const std::lock_guard lock(m_mutex);
    if (!m_isWaiting) {
        LOG(SOCK, WARNING) << "credentials were received, but the waiter already timed out";
        return;
    }
    m_answer = credential;
    m_isWaiting = false;
    m_answered.notify_one();
}
