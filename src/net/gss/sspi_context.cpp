#include "net/gss/sspi_context.h"

#include <algorithm>
#include <limits>

#include "log/log.h"
#include "net/gss/sspi_exception.h"
#include "runtime/clocks.h"

namespace GSS {
namespace {

using namespace host::sspi;

constexpr uint32_t usualServices =
    ReplayDetection | SequenceDetection | Confidentiality | Integrity;

constexpr std::pair<Service, const char*> serviceNames[] = {
    {Delegation, "DELEGATE"},
    {MutualAuthentication, "MUTUAL_AUTH"},
    {ReplayDetection, "REPLAY_DETECT"},
    {SequenceDetection, "SEQUENCE_DETECT"},
    {Confidentiality, "CONFIDENTIALITY"},
    {Integrity, "INTEGRITY"},
};

void logServices(const char* prefix, uint32_t services) {
    for (const auto& [service, name] : serviceNames) {
        if (services & service)
            LOG(UTIL_GSSAPI, DBG3) << '\t' << prefix << name;
    }
}

// What the system knows of a context or credential.
template <class Function, class Subject>
host::Result<std::string> ask(const Function& function, const Subject& subject) {
    return function ? function(subject) : host::Failure{SEC_E_UNSUPPORTED_FUNCTION};
}

std::string packageName(const OID& mechanism) {
    if (mechanism == mechSPNEGO())
        return "Negotiate";
    return mechanism == mechNTLM() ? "NTLM" : "Kerberos";
}

}  // namespace

SSPIContext::SSPIContext(std::shared_ptr<SSPICredential> credential, SSPIName target, OID mechanism,
                         bool isInitiator)
    : m_credential(std::move(credential)),
      m_target(std::move(target)),
      m_mechanism(std::move(mechanism)),
      m_initiator(isInitiator),
      m_services(usualServices) {
    TRACE(UTIL_GSSAPI, DBG2, "GSS::SSPIContext::SSPIContext");
    if (!isMechanism(m_mechanism))
        throw SSPIException(BadMech, "SSPIContext Mechanism");
    if (!m_credential)
        throw SSPIException(DefectiveCredential, "SSPIContext credential");
}

SSPIContext::~SSPIContext() {
    TRACE(UTIL_GSSAPI, DBG2, "GSS::SSPIContext::~SSPIContext");
    m_handle.reset();
}

std::string SSPIContext::initSecContext(std::string_view input) {
    TRACE(UTIL_GSSAPI, DBG2, "GSS::SSPIContext::initSecContext");
    const auto& initialize = required(functions().initializeContext, "initSecContext");
    LOG(UTIL_GSSAPI, DBG3) << "Input token size: " << input.size();
    logServices("ISC_REQ_", m_services);

    Step step;
    const Status status =
        initialize(m_credential->handle(), m_handle,
                   {m_mechanism.der(), m_target.getText(), m_services}, input, step);
    check(status, "initSecContext InitializeSecurityContext");
    return finishStep(status, step, "ISC_RET_");
}

std::string SSPIContext::acceptSecContext(std::string_view input) {
    TRACE(UTIL_GSSAPI, DBG2, "GSS::SSPIContext::acceptSecContext");
    const auto& accept = required(functions().acceptContext, "acceptSecContext");
    LOG(UTIL_GSSAPI, DBG3) << "Input token size: " << input.size();

    Step step;
    const Status status = accept(m_credential->handle(), m_handle, input, step);
    check(status, "acceptSecContext AcceptSecurityContext");
    return finishStep(status, step, "ASC_RET_");
}

std::string SSPIContext::finishStep(Status status, Step& step, const char* prefix) {
    logServices(prefix, step.services);
    // The peer may want a credential that we don't have; then there is no token for it.
    if (status != SEC_E_OK && status != SEC_I_CONTINUE_NEEDED)
        return {};
    LOG(UTIL_GSSAPI, DBG3) << "Output token size: " << step.token.size();
    if (status == SEC_E_OK) {
        m_established = true;
        m_services = step.services;
        m_expiry = clocks::wallSeconds() + step.lifetime;
        if (const auto agreed = ask(functions().mechanismOf, *m_handle))
            setAgreed(OID::fromDer(*agreed));
        if (step.delegated)
            m_delegated = std::make_shared<SSPICredential>(functions(), std::move(step.delegated));
        logAgreement();
    }
    return std::move(step.token);
}

void SSPIContext::setAgreed(OID mechanism) {
    if (isMechanism(mechanism))
        m_mechanism = std::move(mechanism);
    else
        LOG(UTIL_GSSAPI, DBG3) << "Unknown negotiated mechanism: " << mechanism.text();
}

void SSPIContext::logAgreement() const {
    if (!tavlo::isEnabled(tavlo::Category::UTIL_GSSAPI, tavlo::Level::DBG3))
        return;
    LOG(UTIL_GSSAPI, DBG3) << "Negotiated Package Name: " << packageName(m_mechanism);
    if (const auto name = ask(functions().userName, *m_handle))
        LOG(UTIL_GSSAPI, DBG3) << "User Name: " << *name;
    if (const auto name = ask(functions().credentialName, m_credential->handle()))
        LOG(UTIL_GSSAPI, DBG3) << "Credential name: " << *name;
}

void SSPIContext::request(Service service, bool wanted) {
    m_services = wanted ? m_services | service : m_services & ~service;
}

bool SSPIContext::hasService(Service service) const {
    return m_services & service;
}

void SSPIContext::requestAnonymity(bool) {
    throw SSPIException(Unavailable, "requestAnonymity");
}

void SSPIContext::requestLifetime(uint32_t) {
    throw SSPIException(Unavailable, "requestLifetime");
}

std::string SSPIContext::exportContext() const {
    TRACE(UTIL_GSSAPI, DBG2, "GSS::SSPIContext::exportContext");
    throw SSPIException(Unavailable, "exportContext");
}

const OID& SSPIContext::getMechanism() const {
    TRACE(UTIL_GSSAPI, DBG2, "GSS::SSPIContext::getMechanism");
    if (m_established)
        LOG(UTIL_GSSAPI, DBG3) << "Current Package: " << packageName(m_mechanism);
    return m_mechanism;
}

std::shared_ptr<SSPICredential> SSPIContext::getDelegatedCredential() const {
    const char* const operation = "getDelegatedCredential";
    TRACE(UTIL_GSSAPI, DBG2, "GSS::SSPIContext::getDelegatedCredential");
    if (m_initiator)
        throw SSPIException(Unavailable, operation);
    handle(operation);
    if (!m_delegated)
        throw SSPIException(SEC_E_NO_CREDENTIALS, operation);
    return m_delegated;
}

uint32_t SSPIContext::getLifetime() const {
    const int64_t left = m_expiry - clocks::wallSeconds();
    return uint32_t(std::clamp<int64_t>(left, 0, std::numeric_limits<int32_t>::max()));
}

const Context& SSPIContext::handle(const char* operation) const {
    if (!m_established)
        throw SSPIException(NoContext, operation);
    return *m_handle;
}

SSPIName SSPIContext::getSourceName() const {
    TRACE(UTIL_GSSAPI, DBG2, "GSS::SSPIContext::getSourceName");
    const auto& userName =
        required(functions().userName, "getSourceName missing QueryContextAttributes");
    return {check(userName(handle("getSourceName")), "getSourceName"), nameTypeUserName()};
}

std::string SSPIContext::wrap(std::string_view message, bool encrypt) {
    TRACE(UTIL_GSSAPI, DBG2, "GSS::SSPIContext::wrap");
    const auto& encryptMessage = required(functions().encryptMessage, "wrap EncryptMessage");
    LOG(UTIL_GSSAPI, DBG3) << "Unencrypted message size: " << message.size();
    std::string wrapped =
        check(encryptMessage(handle("wrap"), message, encrypt), "wrap EncryptMessage");
    LOG(UTIL_GSSAPI, DBG3) << "Encrypted message size: " << wrapped.size();
    return wrapped;
}

ClearMessage SSPIContext::unwrap(std::string_view message) {
    TRACE(UTIL_GSSAPI, DBG2, "GSS::SSPIContext::unwrap");
    const auto& decryptMessage = required(functions().decryptMessage, "unwrap DecryptMessage");
    LOG(UTIL_GSSAPI, DBG3) << "Encrypted Message Size: " << message.size();
    ClearMessage clear = check(decryptMessage(handle("unwrap"), message), "unwrap DecryptMessage");
    LOG(UTIL_GSSAPI, DBG3) << "Decrypted message size: " << clear.text.size();
    return clear;
}

uint32_t SSPIContext::getWrapSizeLimit(uint32_t tokenSize, int qop) const {
    TRACE(UTIL_GSSAPI, DBG2, "GSS::SSPIContext::getWrapSizeLimit");
    const auto& longestMessage =
        required(functions().longestMessage, "getWrapSizeLimit missing QueryContextAttributes");
    if (qop != 0)
        throw SSPIException(BadQop, "getWrapSizeLimit invalid QOP");
    const uint32_t longest = check(longestMessage(handle("getWrapSizeLimit"), tokenSize),
                                   "getWrapSizeLimit QueryContextAttributes");
    if (longest == 0)
        throw SSPIException(Unavailable, "getWrapSizeLimit token too small");
    return longest;
}

}  // namespace GSS
