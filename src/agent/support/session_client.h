#pragma once

#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "agent/common/settings.h"
#include "agent/support/desktop.h"
#include "net/fennor_connection_factory.h"
#include "runtime/clocks.h"
#include "runtime/context.h"
#include "runtime/signals.h"
#include "runtime/worker.h"
#include "socket/http_response.h"

namespace harlen {

// The program in which a support session runs. The appliance has it and says which version is to be
// used; the agent keeps a copy.
class SessionClient {
public:
    // All of them have to outlive it.
    SessionClient(HarlenClientSettings& settings, CFennorConnectionFactory& factory,
                  ev::ContextInterface& context)
        : m_settings(settings), m_factory(factory), m_delegator(context.createCallDelegator()) {}

    // Starts a session on request of the appliance, on the machine's own screen, as soon as the
    // approved program is there; two minutes are spent on getting it. Returns at once; what goes
    // wrong is logged. For the context's thread.
    void spawnSession(const std::string& startInfo);
    // The same for a link that this user has opened, on the desktop where he did. While it waits,
    // and for ten seconds, others of his are ignored.
    void spawnSessionFromLink(const std::string& startInfo, const std::string& user,
                              const Desktop& desktop);
    // The path of a program to start, the start information to give it, and where it shows itself.
    // On the context's thread or that of the callback button. A slot that can't start it throws.
    signals::signal<std::string, std::string, Desktop> eventLaunchWQC;

    // The path of the approved program, which is downloaded when there is none or a newer one.
    // Throws std::runtime_error when it can't be had. Any thread may call; each waits for the one
    // before.
    std::string download_wqc();

private:
    struct LastLink {
        clocks::Seconds time;
        std::atomic<bool> isWaiting;
    };

    using FindDesktop = std::function<Desktop()>;

    void prepareSession(const std::string& startInfo, clocks::Seconds ordered,
                        const FindDesktop& findDesktop);
    std::string downloadPatiently(clocks::Seconds ordered);
    void launch(const std::string& program, const std::string& startInfo, const Desktop& desktop);
    std::string findCachedHash();
    std::string store(CHTTPResponse& response);

    HarlenClientSettings& m_settings;
    CFennorConnectionFactory& m_factory;
    std::timed_mutex m_mutex;  // held for a whole download
    std::optional<clocks::Seconds> m_lastCheck;

    std::map<std::string, LastLink> m_links;  // by user, for good

    const std::unique_ptr<CallDelegator> m_delegator;
    Worker m_linkWorker{"wqc-links"};
    Worker m_worker{"wqc"};  // last
};

}  // namespace harlen
