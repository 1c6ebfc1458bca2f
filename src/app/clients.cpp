// The modes in which a process only tells the agent something.

#include "agent/remote/names.h"
#include "app/modes.h"
#include "dato/rp/call.h"
#include "log/log.h"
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
