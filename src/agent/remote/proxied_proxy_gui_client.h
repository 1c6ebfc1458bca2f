#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>
#include <thread>

#include "agent/remote/offer.h"
#include "net/proxy_gui.h"

// Asks the users for the service, which has no screen, when a proxy demands a password. Each user's
// process has a ProxiedProxyGUIServer that hears of it; the first answer counts, also a no.
//
// Make it on the thread of the server's context. It may outlive the server.
class ProxiedProxyGUIClient : public ProxyGUI {
public:
    explicit ProxiedProxyGUIClient(dato::rp::Server& server);

    // Callers take turns. Nothing at once when no user's process is there, and on the thread of the
    // server's context, as that is where the answer comes in.
    std::shared_ptr<ICredential> getCredentials(const std::string& proxy,
                                                const host::Wait& wait) override;

private:
    void onAnswer(const std::shared_ptr<ICredential>& credential);

    const std::thread::id m_serverThread = std::this_thread::get_id();
    std::timed_mutex m_turn;

    std::mutex m_mutex;  // for the answer
    std::condition_variable m_answered;
    bool m_isWaiting = false;
    std::shared_ptr<ICredential> m_answer;

    dato::rp::Notify<int, std::string> m_wanted;
    harlen::remote::Offer m_offer;  // the last member: no answer comes any more
};
