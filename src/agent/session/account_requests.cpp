#include "agent/session/account_requests.h"

#include <stdexcept>

#include "accounts/credential_actions.h"
#include "accounts/endpoint.h"
#include "config/site_settings.h"
#include "host/accounts/accounts.h"
#include "platform/base64.h"
#include "platform/environment.h"
#include "security/secure_text.h"
#include "text/escaped_text.h"
#include "text/utf.h"
#include "thin/translations.h"

namespace harlen {
namespace {

using netscan::MachineLocalUserInfo;

constexpr auto tooMany = "Too many requests about accounts.";

// The appliance may spell the id of a request differently each time.
std::string keyOf(const std::string& requestId) {
    return CGuid::fromString(requestId).toDigits();
}

std::map<int, SecureBuffer> unpackCredentials(crypto::Engine& keys, const std::string& requestId,
                                              const std::string& credentials) {
    TRACE(HARLEN_CLIENT, DBG1, "harlen::decryptAndUnpackCredentials");
    return escapedSecureBufferToIdMap(
        crypto::SecureBufferEngine(keys).decrypt(keyOf(requestId), base64Decode(credentials)));
}

}  // namespace

AccountRequests::AccountRequests(ThinHarlenClientSession& session,
                                 ev::ContextInterface& sessionContext)
    : m_session(session), m_sessionThread(sessionContext.createCallDelegator()) {
    session.accounts.eventDiscovery.connect(&m_slots, [this](const std::string& jobId) {
        TRACE(HARLEN_CLIENT, DBG1, "harlen::ThinHarlenClientHandler::onHarlenDiscovery");
        if (!perform([this, jobId] { discover(jobId); }))
            answerDiscovery(jobId, 0, tooMany);
    });
    session.certificates.eventGet.connect(&m_slots, [this](const std::string& requestId) {
        if (!perform([this, requestId] { makeCertificate(requestId); }))
            m_session.certificates.sendGot(requestId, "", tooMany);
    });
    session.accounts.eventRotate.connect(
        &m_slots, [this](const std::string& requestId, const std::string& credentials) {
            if (!perform([this, requestId, credentials] { rotate(requestId, credentials); }))
                m_session.accounts.sendRotateResult(requestId, tooMany, "");
        });
}

// False: there are so many that this one would only fill the memory.
bool AccountRequests::perform(Task request) {
    constexpr int mostWaiting = 1000;
    const bool isTaken = m_worker.perform(
        [this, request = std::move(request)]() mutable {
            runLogged(request);
            answer([this] {
                if (--m_unanswered == 0)
                    eventWorkingChanged.emit();
            });
        },
        mostWaiting);
    if (isTaken && m_unanswered++ == 0)
        eventWorkingChanged.emit();
    return isTaken;
}

void AccountRequests::afterwards(Task call) {
    if (m_worker.isIdle())
        answer(std::move(call));
    else
        m_worker.perform([this, call = std::move(call)]() mutable { answer(std::move(call)); });
}

void AccountRequests::discover(const std::string& jobId) {
    TRACE(HARLEN_CLIENT, DBG3, "harlen::ThinHarlenClientHandler::LocalAccountDiscovery::run");
    if (CEnvironment::IsDomainController()) {
        answerDiscovery(jobId, 0, "Cannot obtain local accounts from Domain Controller");
        return;
    }
    uint32_t count = 0;
    netscan::Endpoint machine(".", m_isEnding);
    signals::has_slots slots;
    machine.eventInfo.connect(&slots, [&](const std::shared_ptr<const netscan::InfoBase>& info) {
        if (info->kind != netscan::InfoBase::Kind::LocalUser)
            return;
        ++count;
        answerAccount(jobId, std::static_pointer_cast<const MachineLocalUserInfo>(info));
    });
    try {
        if (machine.getInfo())
            answerDiscovery(jobId, count, "");
    } catch (const std::exception&) {  // which is logged
        answerDiscovery(jobId, 0, "Failed to get local user information.");
    }
}

void AccountRequests::answerAccount(const std::string& jobId,
                                    std::shared_ptr<const MachineLocalUserInfo> user) {
    const clocks::Seconds passwordSet =
        user->passwordAge ? clocks::wallSeconds() - user->passwordAge : 0;
    answer([this, jobId, passwordSet, user = std::move(user)] {
        LOG(HARLEN_CLIENT, DBG3) << "harlen::DiscoveryLocalAccountEvent::handle - Processing user: "
                                 << user->name << " SID: " << user->userId;
        m_session.accounts.sendDiscoveryAccount(jobId, user->name, user->userId, user->comment,
                                                !(user->flags & host::Disabled), user->lastLogon,
                                                passwordSet);
    });
}

void AccountRequests::answerDiscovery(const std::string& jobId, uint32_t count,
                                      const char* message) {
    answer([this, jobId, count, message] {
        LOG(HARLEN_CLIENT, DBG1) << "harlen::DiscoveryLocalAccountCompleteEvent::handle - JobId: "
                                 << jobId << " Number Of Accounts: " << count
                                 << " Message: " << message;
        m_session.accounts.sendDiscoveryResult(jobId, count, thinTranslate(message));
    });
}

void AccountRequests::makeCertificate(const std::string& requestId) {
    TRACE(HARLEN_CLIENT, DBG1, "harlen::ThinHarlenClientHandler::onEphemeralCertificateGet");
    std::string certificate, error;
    try {
        crypto::key::KeyPairParams params;
        params.commonName = keyOf(requestId);
        params.locality = getSiteSetting("COMPANY");
        params.organization = getSiteSetting("WWWHOST");
        params.organizationalUnit = getComputerName();
        certificate = m_keys.createEphemeralCertificate(params.commonName, params, false);
    } catch (const std::exception& exception) {
        error = exception.what();
        LOG(NONE, ERROR)
            << "exception in harlen::ThinHarlenClientHandler::onEphemeralCertificateGet - "
            << error;
    }
    answer([this, requestId, certificate, error] {
        m_session.certificates.sendGot(requestId, certificate, error);
    });
}

void AccountRequests::rotate(const std::string& requestId, const std::string& credentials) {
    TRACE(HARLEN_CLIENT, DBG1, "harlen::ThinHarlenClientHandler::onAccountRotate");
    const auto secrets = unpackCredentials(m_keys, requestId, credentials);
    std::string error;
    if (secrets.empty()) {
        LOG(HARLEN_CLIENT, ERROR) << "RequestId " << requestId << ": Empty set of credentials";
        error = "Rotation with empty set of credentials.";
    }
    std::map<int, std::string> failures;
    for (const auto& [accountId, secret] : secrets) {
        if (const std::string failure = rotateOne(requestId, accountId, secret); !failure.empty())
            failures[accountId] = thinTranslate(failure);
    }
    answer([this, requestId, error, failures = intMapToEscapedText(failures)] {
        m_session.accounts.sendRotateResult(requestId, error, failures);
    });
}

// Empty, or why the account still has its old password.
std::string AccountRequests::rotateOne(const std::string& requestId, int accountId,
                                       const SecureBuffer& secret) {
    const std::string context = "RequestId " + requestId + ": ";
    try {
        if (m_isEnding)
            throw std::runtime_error("the session ends");
        const auto credential = ICredential::SecureBufferTo(secret);
        if (!credential) {
            LOG(HARLEN_CLIENT, ERROR)
                << context << "Failed to cast secure buffer to winnt credentials for account id "
                << accountId;
            return "Error reading credentials.";
        }
        const std::string account = toUtf8(credential->getUsername());
        LOG(HARLEN_CLIENT, DBG1) << context << "Rotation for account " << account;
        const netactions::CredentialActions actions(
            "localhost", netactions::ADConnectionType::LocalMachine, {}, &m_isEnding);
        actions.rotateCredentialPassword(netactions::Username::Unknown, account,
                                         credential->getPassword());
        return {};
    } catch (const std::exception& error) {
        LOG(HARLEN_CLIENT, ERROR) << context << "Rotation failed for account id " << accountId
                                  << ". Exception: " << error.what();
        return "Error while rotating credentials.";
    }
}

}  // namespace harlen
