#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "net/gss/sspi_credential.h"

namespace GSS {

// One logon: an exchange of tokens that proves to the acceptor who the initiator is, and then, if
// wanted, the protection of messages between them.
//
//     SSPIContext context(credential, target, mechSPNEGO());
//     std::string token = context.initSecContext({});
//     while (!context.isEstablished())
//         token = context.initSecContext(exchange(token));
//     if (!token.empty())
//         send(token);
//
// Failures are SSPIExceptions; the context is of no use after one in the exchange.
class SSPIContext {
public:
    SSPIContext(std::shared_ptr<SSPICredential> credential, SSPIName target, OID mechanism,
                bool isInitiator = true);
    explicit SSPIContext(std::shared_ptr<SSPICredential> credential)  // accepts
        : SSPIContext(std::move(credential), {}, mechSPNEGO(), false) {}
    ~SSPIContext();

    // Take the peer's token, if there is one yet, and return ours for it, if any.
    std::string initSecContext(std::string_view input);
    std::string acceptSecContext(std::string_view input);

    bool isEstablished() const { return m_established; }
    bool isProtectionReady() const { return m_established; }
    bool isInitiator() const { return m_initiator; }

    // What the initiator asks for with its next token; all but delegation and mutual authentication
    // unless told otherwise.
    void request(host::sspi::Service service, bool wanted);
    // Whether it is granted, or asked for as long as the context isn't established.
    bool hasService(host::sspi::Service service) const;

    // What RFC 2743 knows beside that and no security package here does. Asking for it throws.
    [[noreturn]] void requestAnonymity(bool wanted);
    [[noreturn]] void requestLifetime(uint32_t seconds);
    [[noreturn]] std::string exportContext() const;
    bool isAnonymous() const { return false; }
    bool isTransferable() const { return false; }

    uint32_t getLifetime() const;    // seconds that are left; 0 until it is established
    SSPIName getSourceName() const;  // who initiated it; not before it is established
    const SSPIName& getTargetName() const { return m_target; }
    // The one that was agreed on, as soon as that is known.
    const OID& getMechanism() const;
    // What the initiator has lent to us, to act for him elsewhere.
    std::shared_ptr<SSPICredential> getDelegatedCredential() const;

    std::string wrap(std::string_view message, bool encrypt);
    host::sspi::ClearMessage unwrap(std::string_view message);
    // The largest message that fits in a token of that size. There is only one quality of
    // protection, 0.
    uint32_t getWrapSizeLimit(uint32_t tokenSize, int qop = 0) const;

private:
    std::string finishStep(host::sspi::Status status, host::sspi::Step& step, const char* prefix);
    void setAgreed(OID mechanism);
    void logAgreement() const;
    // For what can only be done once it is established.
    const host::sspi::Context& handle(const char* operation) const;
    const host::sspi::Functions& functions() const { return m_credential->functions(); }

    std::shared_ptr<SSPICredential> m_credential;
    SSPIName m_target;
    OID m_mechanism;
    bool m_initiator;
    bool m_established = false;
    uint32_t m_services;
    int64_t m_expiry = 0;  // in seconds since 1970
    std::unique_ptr<host::sspi::Context> m_handle;
    std::shared_ptr<SSPICredential> m_delegated;
};

}  // namespace GSS
