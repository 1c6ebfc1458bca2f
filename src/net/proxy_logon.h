#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "net/gss/sspi_context.h"
#include "net/known_proxies.h"
#include "security/credential.h"
#include "security/wiped.h"
#include "socket/http_request.h"

// The words with which we log on to an HTTP proxy, or to a server. It says what it accepts in the
// values of its "Proxy-Authenticate" headers; ours go into "Proxy-Authorization".
//
// Schemes are tried in the order below, each until it has nothing more to say, but a password that
// was refused is shown once more at most, by Basic. A logon may take several requests, and so this
// object lives as long as the conversation with the proxy.
class ProxyLogon {
public:
    enum Scheme : unsigned { None = 0, Negotiate = 1, NTLM = 2, Basic = 4 };
    static constexpr unsigned allSchemes = Negotiate | NTLM | Basic;

    // With what is known of the proxy, if anything, and what is then learnt of it.
    ProxyLogon(std::shared_ptr<net::KnownProxies> known, net::ProxyServer proxy)
        : m_known(std::move(known)), m_proxy(std::move(proxy)) {}
    // With that credential, on any host, by some of the schemes.
    ProxyLogon(std::shared_ptr<ICredential> credential, const std::string& host, unsigned schemes)
        : m_proxy{net::ProxyServer::Http, {host, 0}},
          m_credential(std::move(credential)),
          m_failed(~schemes) {}
    ~ProxyLogon() { end(Outcome::Unknown); }

    // Finds the scheme to go on with after a refusal. False when none is left. It may wait for what
    // another thread hears of the same password.
    bool choose(const std::vector<std::string>& offers);

    // The next words, which may be none. False when the credential is of no use.
    bool answer(security::WipedVector<char>& authorization);
    // Whether they begin with another scheme than those before. Some proxies take that only on
    // another connection.
    bool hasChangedScheme() const { return m_hasChangedScheme; }

    // When the proxy has let us in. False when it has failed to end the exchange properly: then
    // begin again on another connection, if there is a scheme().
    bool finish(const std::vector<std::string>& offers);

    Scheme scheme() const { return m_scheme; }

    // What a proxy has let us in with. No scheme: it didn't ask.
    struct Accepted {
        std::shared_ptr<ICredential> credential;
        Scheme scheme = None;
    };
    // At the end, when the proxy has had no objections, even if it reaches nobody.
    Accepted accepted();

    // All of the above for a usual request: sends it again and again until the server, or the proxy
    // that passes it on, doesn't ask who we are any more or has heard it all. Throws as
    // CHTTPRequest::exchange() and the function do.
    enum Asker : unsigned { Server = 401, Proxy = 407 };
    CHTTPResponse exchange(CHTTPRequest& request, Asker asker,
                           const std::function<std::unique_ptr<CTCPSocket>()>& connect,
                           const host::Wait& wait, size_t largestBody);

private:
    using Outcome = net::KnownProxies::Outcome;

    void readOffers(const std::vector<std::string>& offers);
    void end(Outcome outcome);
    void moveOn();  // to the next scheme that is offered, if any
    std::string nextToken();
    std::string firstToken();
    bool answerBasic(security::WipedVector<char>& authorization);

    const std::shared_ptr<net::KnownProxies> m_known;
    const net::ProxyServer m_proxy;
    std::shared_ptr<ICredential> m_credential;  // from the first refusal on
    bool m_hasBegun = false;
    bool m_isShown = false;  // so the next refusal is one of the password
    int m_refusals = 0;      // of the password, by the proxy or its domain
    Scheme m_scheme = Negotiate;
    Scheme m_lastSpoken = None;
    bool m_hasChangedScheme = false;
    unsigned m_offered = None, m_failed = None;   // sets of schemes
    std::map<Scheme, std::string> m_challenges;   // of the last refusal
    std::unique_ptr<GSS::SSPIContext> m_context;  // of the current scheme
};
