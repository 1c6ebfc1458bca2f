// The modes in which a process only tells the agent something, or asks how it is.

#include <sys/stat.h>

#include <algorithm>
#include <iostream>
#include <optional>

#include "agent/common/settings.h"
#include "agent/remote/names.h"
#include "app/modes.h"
#include "app/run.h"
#include "config/ini_file_config_db.h"
#include "dato/rp/call.h"
#include "host/files.h"
#include "host/user.h"
#include "log/log.h"
#include "platform/folders.h"
#include "runtime/context.h"
#include "runtime/thread.h"

using namespace std::chrono_literals;
namespace names = harlen::remote::names;

namespace {

class AgentClient {
public:
    explicit AgentClient(const std::string& endpoint) { m_transport.connect(endpoint); }

    template <class... Parameters>
    void call(const harlen::remote::Function<void(Parameters...)>& function,
              const std::type_identity_t<Parameters>&... arguments) {
        dato::rp::Call<void(Parameters...)>(m_client, function.toString())(arguments...);
    }

private:
    ev::RunnableContext m_context;  // never runs, as nothing but answers is wanted
    TransportClientIPC m_transport{m_context};
    dato::rp::Client m_client{m_transport};
};

}  // namespace

void dharl::indicateFarewell(const std::string& endpoint) {
    TRACE(HARLEN_CLIENT, DBG1, "dharl::indicateFarewell");
    AgentClient agent(endpoint);
    agent.call(names::indicateFarewell);
    interruptibleSleep(7s);  // then the agent has ended, and whoever removes it may go on
}

void dharl::launchSessionFromURL(const std::string& endpoint, const std::string& url) {
    TRACE(HARLEN_CLIENT, DBG1, "dharl::launchSessionFromURL");
    AgentClient(endpoint).call(names::launchSession, {url});
}

// The agent keeps its state in its settings. One that has been killed can't change it any more.
bool dharl::verifyOnline(const host::Wait& wait) {
    TRACE(HARLEN_CLIENT, DBG1, "dharl::waitForConnectedState");
    if (host::readFile(ownSettingsFile().path()).code() == host::Error::NotAllowed)
        throw std::runtime_error("this needs sudo, as the agent isn't your own");
    // What root writes a user's own agent couldn't read any more.
    std::optional<host::ActingAs> owner;
    struct stat data;
    // The machine's is root's, whoever has been given its folder since.
    if (CINIFileConfigDB(installationSettingsFile(), {}, false).getValue("system_install") != "1" &&
        stat(CEnvironment::GetAppDataDir().path().c_str(), &data) == 0)
        owner.emplace(host::userOf(data.st_uid));
    CINIFileConfigDB db(ownSettingsFile(), {}, false);
    harlen::HarlenClientSettings settings(db);
    const auto isPassive = [&] {
        return settings.connectionType() == HarlenClientConnectionType::Passive;
    };
    std::string trouble;
    int64_t nextOrder = clocks::monotonicSeconds();
    const bool isOnline = !host::waitUntil(wait, [&](auto slice) {
        const bool isRunning = isAgentRunning();
        if (isRunning && settings.state() == "connected")
            return true;
        trouble = isRunning ? settings.trouble() : "the agent doesn't run";
        // The agent would wait for its turn.
        if (isRunning && !isPassive() && clocks::monotonicSeconds() >= nextOrder) {
            settings.setReconnectNow(true);
            nextOrder += 15;
        }
        interruptibleSleep(std::min<std::chrono::milliseconds>(slice, 1s));
        return false;
    });
    if (settings.reconnectNow())
        settings.setReconnectNow(false);
    if (trouble.empty())
        trouble = isPassive() ? "a passive agent connects only to check in" : "it is still trying";
    if (!isOnline)
        std::cout << trouble << std::endl;
    return isOnline;
}
