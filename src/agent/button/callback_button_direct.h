#pragma once

#include <future>
#include <mutex>

#include "agent/common/callback_button.h"
#include "agent/common/logic_interface.h"
#include "agent/languages/nls_context.h"
#include "agent/support/session_client.h"
#include "dato/io/transport_server_ipc.h"
#include "runtime/thread.h"

namespace harlen {

// The callback button in the service, which asks the appliance as the agent.
//
// Any thread may call; one that is asked to stop waits no longer. A submission never throws: its
// result tells the failure.
class CallbackButtonDirect : public CallbackButton {
public:
    // All of them have to outlive it.
    CallbackButtonDirect(HarlenClientLogicInterface& agent, SessionClient& client, NLSContext& nls,
                         const TransportServerIPC& callers)
        : m_agent(agent), m_client(client), m_nls(nls), m_callers(callers) {}
    ~CallbackButtonDirect() override;

    // Also gets the session client meanwhile, which a submission then needn't wait for.
    Behavior behavior(const std::string& id, const std::string& localeCode) override;

    SubmitResult submitDirect(const std::string& id, const std::string& localeCode) override;
    SubmitResult submitAccessKey(const std::string& id, const std::string& localeCode,
                                 const std::string& accessKey) override;
    SubmitResult submitFrontendSurvey(const std::string& id, const std::string& localeCode,
                                      const std::string& values) override;

    std::pair<std::string, std::string> fetchRDF(const std::string& localeCode) override;

private:
    SubmitResult submit(const std::string& id, const std::string& way,
                        std::map<std::string, std::string> values);
    SubmitResult handleSubmission(const std::string& program, const std::string& startInfo,
                                  double elevationMode);
    // The path, once the download is over. That goes on when its callers have given up.
    std::shared_future<std::string> fetchSessionClient();

    HarlenClientLogicInterface& m_agent;
    SessionClient& m_client;
    NLSContext& m_nls;
    const TransportServerIPC& m_callers;
    std::mutex m_mutex;
    std::shared_future<std::string> m_program;
    CThread m_download;  // last
};

}  // namespace harlen
