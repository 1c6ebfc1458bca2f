#pragma once

#include <functional>
#include <memory>
#include <stop_token>
#include <string>

#include "accounts/machine_local_user.h"
#include "agent/session/thin_session.h"
#include "crypto/credentials_engine.h"
#include "runtime/context.h"
#include "runtime/worker.h"

namespace harlen {

// Does what the appliance asks about the accounts of this machine: lists them, and gives them new
// passwords. Those come encrypted to a certificate that was made for this one request before.
//
// All that takes its time, so it happens on a thread of its own, one request after the other. The
// answers leave on the session's thread, which is also that of the constructor and the destructor.
// Once that thread is asked to end, an account that has begun to get its password still does, and
// the answer names the others as failed.
class AccountRequests {
public:
    AccountRequests(ThinHarlenClientSession& session, ev::ContextInterface& sessionContext);
    ~AccountRequests() { m_isEnding = true; }

    // Whether the appliance waits for an answer. The event comes when that changes. Both are for
    // the session's thread.
    bool isWorking() const { return m_unanswered > 0; }
    signals::signal<> eventWorkingChanged;

    // Calls on the session's thread, as soon as everything that was asked before has its answer.
    void afterwards(Task call);

private:
    bool perform(Task request);
    void answer(Task send) { m_sessionThread->defer(std::move(send)); }

    void discover(const std::string& jobId);
    void answerAccount(const std::string& jobId,
                       std::shared_ptr<const netscan::MachineLocalUserInfo> user);
    void answerDiscovery(const std::string& jobId, uint32_t count, const char* message);
    void makeCertificate(const std::string& requestId);
    void rotate(const std::string& requestId, const std::string& credentials);
    std::string rotateOne(const std::string& requestId, int accountId, const SecureBuffer& secret);

    ThinHarlenClientSession& m_session;
    const std::unique_ptr<CallDelegator> m_sessionThread;
    crypto::CredentialsEngine m_keys;
    int m_unanswered = 0;
    host::AbortFlag m_isEnding = false;
    const std::stop_callback<std::function<void()>> m_onStop{AThread::current().stopToken(),
                                                             [this] { m_isEnding = true; }};
    signals::has_slots m_slots;
    Worker m_worker{"accounts"};  // last
};

}  // namespace harlen
