#include "net/proxy_resolver.h"

#include <algorithm>

#include "config/settings_file.h"
#include "host/proxy/pac.h"
#include "host/proxy/proxy_settings.h"
#include "log/log.h"
#include "net/proxy_logon.h"
#include "security/winnt_credential.h"
#include "socket/http_request.h"
#include "socket/http_text.h"
#include "socket/socket_watch.h"
#include "socket/tls_socket.h"
#include "text/strings.h"
#include "text/uri.h"

namespace net {
namespace {

constexpr host::ErrorCode notFetched = 12167;
constexpr std::chrono::seconds connectTimeout(10), exchangeTimeout(10);
constexpr size_t largestScript = 1 << 20;
constexpr int mostRedirections = 5;
constexpr size_t longestUrl = 2048, mostProxies = 20;  // a script may be anybody's

std::string authorityOf(const uri& address) {
    const std::string port = address.port.value_or("");
    return address.host.value_or("") + (port.empty() ? "" : ":" + port);
}

std::unique_ptr<CTCPSocket> connect(const HostPortPair& server, bool useTLS,
                                    const host::AbortFlag& abort) {
    std::unique_ptr<CTCPSocket> socket;
    if (useTLS)
        socket = std::make_unique<CTCPSSLClientSocket>();
    else
        socket = std::make_unique<CTCPSocket>();
    if (!socket->connect(server.host(), server.port(), {connectTimeout, &abort}))
        throw std::runtime_error("no connection to " + server.ToString());
    const auto* const secure = dynamic_cast<const COpenSSLSocket*>(socket.get());
    if (secure && !secure->isVerified())
        throw std::runtime_error("not verified: " + server.ToString());
    return socket;
}

// Logs on as this process where the server wants that, if it may. Throws std::exception when there
// is no complete answer.
CHTTPResponse get(const uri& address, bool mayLogOn, const host::AbortFlag& abort) {
    const bool useTLS = equalsIgnoreCase(address.scheme, "https");
    if (!useTLS && !equalsIgnoreCase(address.scheme, "http"))
        throw std::runtime_error("unsupported scheme " + address.scheme);
    const std::string authority = authorityOf(address);
    const bool hasPort = !address.port.value_or("").empty();
    const auto server = parseHostPortPair(authority + (hasPort ? "" : useTLS ? ":443" : ":80"));
    if (!server)
        throw std::runtime_error("bad address " + authority);

    CHTTPRequest request(
        authority, CHTTPRequest::Get10,
        (address.path.empty() ? "/" : address.path) + (address.query ? "?" + *address.query : ""));
    ProxyLogon logon(std::make_shared<WinntCredential>(), server->host(),
                     mayLogOn ? ProxyLogon::allSchemes : ProxyLogon::None);
    CHTTPResponse page = logon.exchange(
        request, ProxyLogon::Server, [&] { return connect(*server, useTLS, abort); },
        {exchangeTimeout, &abort}, largestScript);
    if (request.hasHeader("Authorization"))
        LOG(SOCK_PROXY, DBG1) << "PAC URL requires authentication";
    return page;
}

host::Result<FetchedScript> fetch(std::string url, bool mayLogOn, const host::AbortFlag& abort) {
    const host::Waiting waiting({connectTimeout});
    FetchedScript script;
    try {
        const std::string host = uri(url).host.value_or("");
        for (int i = 0; i <= mostRedirections; ++i) {
            if (url.size() > longestUrl)
                throw std::runtime_error("its URL is too long");
            const uri address(url);
            mayLogOn = mayLogOn && equalsIgnoreCase(address.host.value_or(""), host);
            const CHTTPResponse page = get(address, mayLogOn, abort);
            const unsigned status = page.getStatusCode();
            script.isGenuine &= equalsIgnoreCase(address.scheme, "https");
            if (status == 200) {
                script.text = textOfAnyEncoding(page.getBody()).value_or("");
                return script;
            }
            if (status == 401) {
                LOG(SOCK_PROXY, WARNING)
                    << "No logon for the proxy script at " << authorityOf(address)
                    << (mayLogOn ? "" : ", as no administrator of this machine has set that host");
                return host::Failure{host::Error::LogonRequired};
            }
            if (status / 100 != 3)
                break;
            const std::string location = page.getHeader("Location");
            const bool isHere = location.starts_with('/');
            url = (isHere ? address.scheme + "://" + authorityOf(address) : "") + location;
        }
        LOG(SOCK_PROXY, ERROR) << "No proxy script at " << loggableText(authorityOf(uri(url)));
    } catch (const std::exception& error) {
        LOG(SOCK_PROXY, ERROR) << "Unable to fetch the proxy script: " << error.what();
    }
    return host::Failure{waiting.over() ? host::ErrorCode(host::Error::RequestTimedOut)
                                        : notFetched};
}

// As browsers put it, since scripts compare texts.
std::string urlOf(const std::string& scheme, const HostPortPair& server, const std::string& path) {
    const bool isUsualPort = server.port() == (scheme == "https" ? 443 : 80);
    return scheme + "://" + toLower(isUsualPort ? server.HostForURL() : server.ToString()) +
           (path.empty() ? "/" : path);
}

// The script of the network that this machine is in.
host::Result<FetchedScript> discover(const host::AbortFlag& abort) {
    const std::vector<std::string> urls = host::pacCandidates();
    const SocketWatch watch({connectTimeout + exchangeTimeout, &abort});
    int left = int(urls.size());
    for (const std::string& url : urls) {
        if (abort)
            break;
        const SocketWatch attempt(watch.share(left--));
        if (auto script = fetch(url, false, abort))
            return script;
    }
    return host::Failure{host::Error::ProxyScriptNotFound};
}

}  // namespace

void ProxyResolver::SetPacURL(const std::string& url, bool mayLogOn) {
    m_pacUrl = url;
    m_mayLogOn = mayLogOn;
    m_script.reset();
}

host::Result<std::string> ProxyResolver::evaluate(const std::string& url, const std::string& host) {
    if (!m_script) {
        auto script = m_pacUrl.empty() ? discover(m_abort) : fetch(m_pacUrl, m_mayLogOn, m_abort);
        if (!script)
            return host::Failure{script.code()};
        m_script = *std::move(script);
    }
    auto answer = host::evaluatePac(m_script->text, url, host, {.abort = &m_abort});
    if (answer.code() == host::Error::RequestTimedOut ||
        answer.code() == host::Error::ProxyScriptFailed)
        m_script.reset();
    return answer;
}

std::optional<ProxyServerList> ProxyResolver::GetProxyForURL(const std::string& givenScheme,
                                                             const HostPortPair& destination,
                                                             const std::string& path) {
    TRACE(SOCK_PROXY, DBG3, "net::ProxyResolverWinHTTP::GetProxyForURL");
    const std::string scheme = toLower(givenScheme);
    if (scheme != "http" && scheme != "https") {
        LOG(SOCK_PROXY, ERROR) << "Unsupported PAC scheme: " << scheme;
        return {};
    }
    if (m_pacUrl.empty())
        LOG(SOCK_PROXY, DBG1) << "Auto-detecting PAC URL";
    else
        LOG(SOCK_PROXY, DBG1) << "Processing PAC URL: " << withoutUser(m_pacUrl);
    const auto answer = evaluate(urlOf(scheme, destination, path), toLower(destination.host()));
    if (!answer) {
        if (answer.code() == host::Error::ProxyScriptNotFound)
            LOG(SOCK_PROXY, DBG1) << "Couldn't autodetect PAC file location";
        else
            LOG(SOCK_PROXY, ERROR) << "WinHttpGetProxyForURL failed: " << answer.code();
        return {};
    }
    if (answer->empty()) {
        LOG(SOCK_PROXY, DBG1) << "No proxy declared";
        return ProxyServerList{{ProxyServer::Direct, {}}};
    }
    LOG(SOCK_PROXY, DBG1) << "Named proxy declared: " << withoutUser(*answer);
    std::vector<std::string> entries = splitAny(*answer, ";");
    entries.resize(std::min(entries.size(), mostProxies));
    ProxyServerList proxies;
    for (const std::string& entry : entries)
        proxies.push_back(ProxyServer::FromString(entry));
    std::erase(proxies, ProxyServer());
    return proxies;
}

host::Result<std::string> detectPacUrl() {
    for (const std::string& candidate : host::pacCandidates()) {
        try {
            const std::string host = uri(candidate).host.value_or("");
            if (!AddressList::lookup(host, AddressList::defaultFamily()).addresses.empty())
                return candidate;
        } catch (const uri_syntax_error&) {
            LOG(SOCK_PROXY, WARNING) << "No host can have that name: " << withoutUser(candidate);
        }
    }
    return host::Failure{host::Error::ProxyScriptNotFound};
}

}  // namespace net
