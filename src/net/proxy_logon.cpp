/*
 * Answers the demand of a proxy or server for a logon with Negotiate, NTLM or Basic, in that
 * order. exchange() repeats a request until the reply is no such demand or nothing is left to try:
 * choose() reads the offers, notes a refusal and picks a scheme, then answer() makes the header.
 * The security context lives on from one round to the next, and failed schemes are kept as bits.
 * choose() has to come before answer(), and finish() checks the last token of Negotiate. A refusal
 * or accepted() ends the logon and reports how it went.
 */
#include "net/proxy_logon.h"

#include <algorithm>

#include "host/aside.h"
#include "host/proxy/proxy_settings.h"
#include "log/log.h"
#include "net/gss/sspi_exception.h"
#include "net/gss/sspi_manager.h"
#include "platform/base64.h"
#include "runtime/thread.h"
#include "security/secure_text.h"
#include "security/username_password_credential.h"
#include "text/strings.h"
#include "text/utf.h"

using security::WipedVector;

namespace {

// The order is that of preference. moveOn() takes the first entry above the present scheme, so the
// values must rise in the same order, each a bit of its own, with None as zero.
constexpr std::pair<ProxyLogon::Scheme, std::string_view> schemeNames[] = {
    {ProxyLogon::Negotiate, "Negotiate"},
    {ProxyLogon::NTLM, "NTLM"},
    {ProxyLogon::Basic, "Basic"},
};

// Administrators write it into the machine's environment.
std::shared_ptr<ICredential> machinesCredential(const net::ProxyServer& proxy) {
    for (host::ProxyUser& user : host::machineProxyUsers()) {
        if (net::ProxyServer::FromString(user.proxy) == proxy)
            return net::makeProxyCredential(user.name, user.password.data(), user.password.size());
    }
    return nullptr;
}

void append(WipedVector<char>& secret, std::string_view text) {
    secret.insert(secret.end(), text.begin(), text.end());
}

}  // namespace

// With NTLM and Basic offered, Negotiate is followed by NTLM, then Basic, then None. From None the
// search starts at the top again, so only m_failed keeps a scheme from coming back.
void ProxyLogon::moveOn() {
    const auto* const next = std::ranges::find_if(schemeNames, [this](const auto& each) {
        return each.first > m_scheme && m_offered & each.first;
    });
    m_scheme = next == std::end(schemeNames) ? None : next->first;
    m_isShown = false;
    // A context belongs to one scheme, and its tokens mean nothing to the next.
    m_context.reset();
}

// Reports a credential once: it is dropped here, so a second call does nothing.
void ProxyLogon::end(Outcome outcome) {
    if (m_known && m_credential)
        m_known->endLogon(m_proxy, m_credential, outcome, m_refusals);
    m_credential.reset();
}

ProxyLogon::Accepted ProxyLogon::accepted() {
    const bool isClear = m_scheme == Basic;
    // Basic counts once the password was sent, the others once a context exists. Otherwise the
    // request went through without a logon, which says nothing about the credential.
    if (!(isClear ? m_isShown : m_context != nullptr)) {
        end(Outcome::Unknown);
        return {};
    }
    // Taken before end(), which drops m_credential.
    Accepted accepted{m_credential, m_scheme};
    end(isClear ? Outcome::AcceptedInClear : Outcome::Accepted);
    return accepted;
}

CHTTPResponse ProxyLogon::exchange(CHTTPRequest& request, Asker asker,
                                   const std::function<std::unique_ptr<CTCPSocket>()>& connect,
                                   const host::Wait& wait, size_t largestBody) {
    const bool isProxy = asker == Proxy;
    request.setHeader("Connection", "Keep-Alive");  // NTLM logs a connection on
    std::unique_ptr<CTCPSocket> socket;
    while (true) {
        if (!socket)
            socket = connect();
        CHTTPResponse page = request.exchange(*socket, wait, largestBody);
        WipedVector<char> words;
        if (page.getStatusCode() != asker ||
            !choose(page.getHeaders(isProxy ? "Proxy-Authenticate" : "WWW-Authenticate")) ||
            !answer(words))
            return page;
        request.setHeader(isProxy ? "Proxy-Authorization" : "Authorization",
                          {words.data(), words.size()});
        // The rounds of one logon share a connection, as long as the other side keeps it open.
        // Another scheme starts on a new one, free of what was left half done.
        if (!page.keepsConnection() || m_hasChangedScheme)
            socket.reset();
    }
}

void ProxyLogon::readOffers(const std::vector<std::string>& offers) {
    unsigned offered = None;
    m_challenges.clear();
    for (const std::string& offer : offers) {
        for (const auto& [scheme, name] : schemeNames) {
            if (startsWith(offer, name, false)) {
                offered |= scheme;
                // "NTLM abc" leaves the challenge "abc", while a bare "NTLM" leaves an empty one,
                // which is an offer to begin.
                m_challenges[scheme] = trimLeft(std::string_view(offer).substr(name.size()));
            }
        }
    }
    // In the midst of a logon the proxy names only the scheme that is under way.
    if (m_offered & m_scheme && m_scheme != Basic && !m_challenges[m_scheme].empty())
        return;
    // The early return above keeps the earlier, full list, so that Basic is still there to fall
    // back on. It also keeps a reply in the midst of a logon, which names one scheme, from being
    // taken below for a proxy that doesn't accept Basic.
    m_offered = offered;
    if (m_known && m_offered && !(m_offered & Basic))
        m_known->insistsOnHiding(m_proxy);
}

bool ProxyLogon::choose(const std::vector<std::string>& offers) {
    // Being asked again after the password was shown means that it was refused.
    if (m_isShown) {
        // Another way to hide it would only be one more guess. But some proxies know accounts that
        // are good for Basic alone.
        m_failed |= m_scheme == Basic ? Basic : Negotiate | NTLM;
        ++m_refusals;
    }
    readOffers(offers);
    // Done once for each logon, however many rounds it has. The machine's credential, null if
    // there is none for this proxy, is offered first so that beginLogon() can already take it into
    // account.
    if (m_known && !std::exchange(m_hasBegun, true)) {
        m_known->offerCredential(m_proxy, machinesCredential(m_proxy));
        m_credential = m_known->beginLogon(m_proxy);
    }

    // Also true at the very start, when the scheme is None, and so picks the first one.
    if (!(m_offered & m_scheme)) {
        LOG(SOCK_PROXY, DBG3) << "HTTP: Proxy no longer supports " << int(m_scheme);
        moveOn();
        LOG(SOCK_PROXY, DBG3) << "HTTP: Trying " << int(m_scheme);
    }
    // Ends at the latest with None, which has no bit in m_failed. After a refused NTLM, with both
    // Negotiate and NTLM marked, this stops at Basic if that is offered.
    while (m_scheme & m_failed)
        moveOn();
    if (m_scheme == Basic && m_known && !m_known->mayLogOnInClear(m_proxy)) {
        LOG(SOCK_PROXY, WARNING) << "HTTP: This proxy has hidden passwords before. Refusing Basic";
        m_scheme = None;
    }
    // Without a refusal the credential isn't to blame, and it is kept until accepted() reports
    // Unknown.
    if (m_scheme == None && m_refusals > 0)
        end(Outcome::Refused);
    return m_scheme != None;
}

bool ProxyLogon::answer(WipedVector<char>& authorization) {
    // Compared before m_lastSpoken is replaced. The first scheme of all is no change.
    m_hasChangedScheme = m_lastSpoken != None && m_lastSpoken != m_scheme;
    m_lastSpoken = m_scheme;
    if (m_scheme == Basic || !m_credential)
        return answerBasic(authorization);
    std::string token;
    try {
        token = nextToken();
    } catch (const GSS::SSPIException& error) {
        LOG(SOCK_PROXY, ERROR) << "HTTP: Authentication failure: " << error.what();
    }
    if (token.empty()) {
        // Returns true with no words, so exchange() asks once more, and choose() then passes over
        // this scheme.
        m_failed |= m_scheme;
        m_context.reset();
        return true;
    }
    append(authorization, m_scheme == NTLM ? "NTLM " : "Negotiate ");
    append(authorization, base64Encode(token));
    // The first words only say who is there, or show a ticket.
    m_isShown = !m_challenges[m_scheme].empty();
    return true;
}

std::string ProxyLogon::nextToken() {
    if (!m_context)
        return firstToken();
    const std::string& challenge = m_challenges[m_scheme];
    const std::string input = base64Decode(challenge);
    // A challenge that can't be decoded gives an empty input, which must not pass for the start of
    // a logon. It yields no token, as does a further demand after the context is established, and
    // answer() gives the scheme up.
    const bool isReadable = !input.empty() || challenge.empty();
    return isReadable && !m_context->isEstablished() ? m_context->initSecContext(input) : "";
}

// "Negotiate" stands for Kerberos or NTLM. The library tries both in one go, for half a minute when
// Kerberos' server is silent, and doesn't tell whether that one has refused the password. So we ask
// there first. Without a ticket for this proxy it is plain NTLM, as with browsers, since the two
// want the user's name in different forms. But a wrong password isn't shown to the same domain
// again by NTLM, as each time brings the user's account nearer to being locked.
std::string ProxyLogon::firstToken() {
    // Holds copies instead of this object, since the call made aside may still be running when the
    // wait below is over.
    const auto begin = [credential = m_credential,
                        host = m_proxy.hostPort.host()](const GSS::OID& mechanism) {
        auto context = std::make_unique<GSS::SSPIContext>(
            GSS::SSPIManager().createCredential(GSS::InitiateOnly, credential, mechanism),
            GSS::SSPIName("HTTP/" + host, GSS::nameTypeHostBasedService()), mechanism);
        std::string token = context->initSecContext({});
        return std::pair(std::move(context), std::move(token));
    };
    const auto beginWithKerberos = [credential = m_credential, begin] {
        // Its result isn't used. It is there to throw when Kerberos gives no ticket, before SPNEGO
        // is tried.
        GSS::SSPIManager().createCredential(GSS::InitiateOnly, credential, GSS::mechKerberos());
        return begin(GSS::mechSPNEGO());
    };
    std::optional<decltype(begin(GSS::OID()))> first;
    if (m_scheme == Negotiate) {
        try {
            auto kerberos = host::callAside(beginWithKerberos);
            const host::Wait patience{std::chrono::seconds(5), &AThread::current().stopFlag()};
            first = host::answerOf(kerberos, patience);
        } catch (const GSS::SSPIException& error) {
            // The exception goes on to answer(), which marks Negotiate as failed too. Only Basic
            // is left then, and the refusal is already counted.
            if (error.status() == host::sspi::SEC_E_LOGON_DENIED) {
                ++m_refusals;
                m_failed |= NTLM;
                throw;
            }
            LOG(SOCK_PROXY, DBG1) << "HTTP: No logon with Kerberos: " << error.what();
        }
    }
    // With a ticket the first token is also the last.
    if (!first || !first->first->isEstablished())
        first = begin(GSS::mechNTLM());
    // The scheme remains Negotiate even if the token is plain NTLM, so answer() still writes
    // "Negotiate " before it.
    m_context = std::move(first->first);
    return std::move(first->second);
}

bool ProxyLogon::answerBasic(WipedVector<char>& authorization) {
    const auto user = toUsernamePasswordCredential(m_credential);
    if (!user || user->getUsername().empty()) {
        LOG(SOCK_PROXY, ERROR) << "HTTP: Basic auth: unsupported credentials";
        return false;
    }
    WipedVector<char> clear;
    append(clear, toUtf8(user->getUsername()) + ':');
    const WipedVector<char> password = secureWideToUtf8(user->getPassword());
    // The last byte is left out: of "abc" and its closing zero three bytes are sent. With an empty
    // vector size() - 1 would wrap around to a huge length.
    if (!password.empty())
        append(clear, {password.data(), password.size() - 1});

    std::string encoded = base64Encode({clear.data(), clear.size()});
    append(authorization, "Basic ");
    append(authorization, encoded);
    // Base64 hides nothing, and a std::string doesn't clear its memory when it goes.
    host::wipe(encoded.data(), encoded.size());
    m_isShown = true;
    return true;
}

// To be called with the offers of the reply that let the request through. Only a Negotiate context
// that isn't established needs them; false means that the other side hasn't completed the logon
// and that the next scheme has been chosen.
bool ProxyLogon::finish(const std::vector<std::string>& offers) {
    if (m_scheme != Negotiate || !m_context || m_context->isEstablished())
        return true;
    if (offers.empty()) {
        LOG(SOCK_PROXY, ERROR) << "HTTP: Negotiating SPNEGO and final leg missing.";
        moveOn();
        return false;
    }

    constexpr std::string_view prefix = "Negotiate ";
    std::string token;
    for (const std::string& offer : offers) {
        if (startsWith(offer, prefix, false)) {
            token = base64Decode(std::string_view(offer).substr(prefix.size()));
            break;
        }
    }
    try {
        // The token has to be fed in before the state is looked at. A further token from our side
        // would mean that the exchange isn't over, though the other side has nothing more to say.
        if (!token.empty() && m_context->initSecContext(token).empty() &&
            m_context->isEstablished())
            return true;
    } catch (const GSS::SSPIException& error) {
        LOG(SOCK_PROXY, ERROR) << "HTTP: SPNEGO exception: " << error.what();
    }
    LOG(SOCK_PROXY, ERROR) << "HTTP: Unable to complete final SPNEGO leg";
    m_failed |= m_scheme;
    moveOn();
    return false;
}
