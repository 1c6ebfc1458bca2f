/*
 * Opens a tunnel through an HTTP proxy with CONNECT and logs on where the proxy demands it. A
 * Conversation loops in negotiate: it connects, sends a request, reads the answer into a Response,
 * and lets ProxyLogon pick the scheme and the words for the next request. It ends with a 200 that
 * the logon accepts, or when nothing is left to try. The body of a refusal is drained where
 * possible, since a logon may need several requests on one connection. A tunnel also comes with a
 * function that fetches plain HTTP addresses through the same proxy.
 */
#include <algorithm>
#include <charconv>

#include "net/connector.h"
#include "net/proxy_logon.h"
#include "runtime/thread.h"
#include "socket/socket_watch.h"
#include "text/strings.h"
#include "text/uri.h"

namespace net {
namespace {

constexpr std::string_view userAgent = "Mozilla/5.0 (compatible; MSIE 9.0; Windows NT 7.1; Olvane)";
// Counts the lines without their ends. The head is given up once the sum reaches this before the
// empty line is read.
constexpr size_t largestHead = 4096;
constexpr uint64_t largestBody = 32768;  // of a refusal

struct Response {
    unsigned major = 0, minor = 0, status = 0;
    bool isMissing = true;  // no byte of it has come
    uint64_t contentLength = 0;
    bool keepAlive = true;
    bool hasConnection = false;       // a header that decides about it
    std::vector<std::string> offers;  // what the proxy says about how to log on
};

// Takes a number off the text.
template <class T>
bool readNumber(std::string_view& text, T& number) {
    // from_chars takes no leading space, such as the one before the status.
    text = trimLeft(text);
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    text.remove_prefix(size_t(end - text.data()));
    // False without digits and also for a number too large for T: 99999999999 is no status.
    return error == std::errc();
}

// Ignores case, and leaves the text as it was when the prefix isn't there, so that callers can try
// one prefix after another.
bool skip(std::string_view& text, std::string_view prefix) {
    if (!startsWith(text, prefix, false))
        return false;
    text.remove_prefix(prefix.size());
    return true;
}

bool readStatusLine(std::string_view line, Response& response) {
    std::string_view rest = line;
    // "HTTP/1.1 407 No" gives 1, 1 and 407; the words behind the status are not looked at.
    if (!skip(rest, "HTTP/") || !readNumber(rest, response.major) || !skip(rest, ".") ||
        !readNumber(rest, response.minor) || !readNumber(rest, response.status)) {
        LOG(SOCK_PROXY, ERROR) << "HTTP: Invalid response: " << line;
        return false;
    }
    if (response.major == 0) {
        LOG(SOCK_PROXY, ERROR) << "HTTP: Unsupported response: " << line;
        return false;
    }
    // The status stays in the response although the line fails. exchange needs it to tell a proxy
    // that refuses the tunnel, say with 503, from one that sends nonsense.
    if (response.status != 200 && response.status != 407) {
        LOG(SOCK_PROXY, ERROR) << "HTTP: Failed response code: " << response.status;
        return false;
    }
    // What holds without a header: HTTP/1.0 closes after an answer, later versions don't.
    // readHeader may change it.
    response.keepAlive = response.major != 1 || response.minor != 0;
    LOG(SOCK_PROXY, DBG3) << "HTTP Major: " << response.major << ", Minor: " << response.minor
                          << ", Response Code: " << response.status;
    return true;
}

// An exception is one more way to fail.
template <class Call>
bool succeeds(const char* failure, Call call) try {
    return call();
} catch (const std::exception& error) {
    LOG(SOCK_PROXY, ERROR) << failure << error.what();
    return false;
}

// What a plain HTTP server behind the proxy has at an address. The password goes there as it has
// just been accepted and in no other way; whatever the proxy says to it now tells nothing about it.
std::string get(const std::string& address, const HostPortPair& proxy,
                const ProxyLogon::Accepted& accepted) {
    CHTTPRequest request(uri(address).host.value_or(""), CHTTPRequest::Get10, address);
    // Throws with the socket's error instead of handing on a socket that isn't connected.
    const auto connect = [&] {
        auto socket = std::make_unique<CTCPSocket>();
        if (!socket->connect(proxy.host(), proxy.port()))
            throw std::runtime_error(ASocket::errorText(socket->connectError()));
        return socket;
    };
    ProxyLogon logon(accepted.credential, proxy.host(), accepted.scheme);
    const CHTTPResponse response =
        logon.exchange(request, ProxyLogon::Proxy, connect, {}, largestDownload);
    // Otherwise the caller would take an error page for what it has asked for.
    if (response.getStatusCode() != 200)
        throw std::runtime_error("status " + std::to_string(response.getStatusCode()));
    return response.getBody();
}

// A conversation with the proxy about one tunnel, over as many connections as it takes.
class Conversation {
public:
    Conversation(const ProxyCandidate& route, const host::Wait& wait)
        : m_route(route), m_wait(wait), m_logon(route.known, route.proxy) {}

    Tunnel openTunnel() {
        const bool isOpen = negotiate();
        // Without a tunnel the socket stays here and is closed with the conversation, but the
        // error, the refusal and the need for a logon are reported all the same.
        return {isOpen ? std::move(m_socket) : nullptr, m_error, m_authRequired, m_refusal,
                std::move(m_askProxy)};
    }

private:
    bool negotiate();
    bool connect();
    bool exchange(Response& response);
    bool sendRequest();
    bool readHead(Response& response);
    bool readHeader(std::string_view line, Response& response);
    bool readRefusal(const Response& response);
    bool skipBody(const Response& response);

    // Both are references: the conversation must not outlive the call that was given them.
    const ProxyCandidate& m_route;
    const host::Wait& m_wait;
    int m_error = 0;  // of the socket
    // Tells of the last answer only: exchange clears it, and readRefusal sets it again.
    bool m_authRequired = false;
    // The status that ended the attempt when it wasn't a 407; 0 if there was none.
    unsigned m_refusal = 0;
    AskProxy m_askProxy;
    ProxyLogon m_logon;
    security::WipedVector<char> m_authorization;  // for the next request
    std::unique_ptr<CTCPSocket> m_socket;         // none after the proxy has ended a connection
};

// Each round sends one CONNECT, the first without authorization. NTLM takes three: the bare
// request, the first token, and the reply to the proxy's challenge.
bool Conversation::negotiate() {
    while (m_logon.scheme() != ProxyLogon::None) {
        Response response;
        // Has to be asked before connect(), which may put a new connection in its place.
        const bool isUsed = m_socket && m_socket->isConnected();
        if (!connect())
            return false;
        bool hasAnswer = exchange(response);
        // Tried again only if the connection had been used before and not a byte came back. On a
        // new connection the same silence is a failure.
        if (!hasAnswer && response.isMissing && isUsed) {
            // The proxy has closed it after its last answer, and the news came late.
            m_socket.reset();
            response = {};
            hasAnswer = connect() && exchange(response);
        }
        // Not earlier, because the second try above sends the same authorization again.
        m_authorization.clear();
        if (!hasAnswer)
            return false;
        if (response.status == 407) {
            // exchange has already chosen the scheme from the offers; this makes the words for it.
            if (!m_logon.answer(m_authorization))
                return false;
            // A proxy may tie a connection to the scheme it began with, so another one starts on a
            // new connection.
            if (m_logon.hasChangedScheme())
                m_socket.reset();
            continue;
        }
        LOG(SOCK_PROXY, NOTICE) << "HTTP: Server returned 200 - Finishing connection";
        // Behind the head of a 200 the tunnel begins, so there is no room for a body.
        if (response.contentLength != 0) {
            LOG(SOCK_PROXY, ERROR) << "HTTP: More data sent after headers. Invalid proxy!";
            return false;
        }
        // If the logon doesn't accept this 200, the connection is dropped and the loop goes on
        // with whatever scheme is left.
        if (m_logon.finish(response.offers)) {
            // The lambda holds copies, as it is used after the conversation has gone.
            m_askProxy = [proxy = m_route.proxy.hostPort, logon = m_logon.accepted()](
                             const std::string& address) { return get(address, proxy, logon); };
            LOG(SOCK_PROXY, NOTICE) << "HTTP: Proxy connected";
            // The socket was connected to the proxy, so it has to be told whom it now reaches.
            m_socket->setTargetHost(m_route.destination.host(), m_route.destination.port());
            return true;
        }
        m_socket.reset();
    }
    return false;
}

// Keeps a connection that still stands, because the tokens of a logon belong to it.
bool Conversation::connect() {
    if (m_socket && m_socket->isConnected())
        return true;
    const HostPortPair& proxy = m_route.proxy.hostPort;
    const std::string name = proxy.host() + ":" + std::to_string(proxy.port()) + " ";
    Tunnel first = connectTo(proxy, m_wait, "HTTP: Exception connecting to " + name);
    m_socket = std::move(first.socket);
    if (m_socket)
        return true;
    m_error = first.error;
    LOG(SOCK_PROXY, ERROR) << "HTTP: Error connecting to " << name << m_error;
    return false;
}

// Whether there is an answer to go on with.
bool Conversation::exchange(Response& response) {
    const SocketWatch watch(m_wait);
    m_authRequired = false;  // unless the proxy asks again
    const bool hasAnswer = sendRequest() && succeeds("HTTP: Exception reading headers: ",
                                                     [&] { return readHead(response); });
    // Silence until the time was over doesn't mean that the proxy had closed, so negotiate mustn't
    // try again.
    response.isMissing &= !SocketWatch::over();
    if (response.status == 407)
        return hasAnswer && readRefusal(response);
    // A status line was read, but it wasn't a 407: the proxy did not object to the logon.
    // accepted() is called without using its result.
    if (!hasAnswer && response.status != 0) {
        m_logon.accepted();  // and yet there is no tunnel
        m_refusal = response.status;
    }
    return hasAnswer;
}

bool Conversation::sendRequest() {
    const std::string& host = m_route.destination.host();
    const std::string port = std::to_string(m_route.destination.port());
    // Holds the authorization, which for Basic is the password in another spelling, and so is
    // wiped like it.
    security::WipedVector<char> request;
    const auto append = [&](std::initializer_list<std::string_view> texts) {
        for (const std::string_view text : texts)
            request.insert(request.end(), text.begin(), text.end());
    };
    append({"CONNECT ", host, ":", port, " HTTP/1.1\r\n"});
    append({"Host: ", host, "\r\n"});
    append({"Proxy-Connection: keep-alive\r\n"});
    append({"User-Agent: ", userAgent, "\r\n"});
    if (!m_authorization.empty())
        append({"Proxy-Authorization: ", {m_authorization.data(), m_authorization.size()}, "\r\n"});
    append({"Content-Length: 0\r\n\r\n"});

    // A request that was written only in part counts as failed.
    if (succeeds("HTTP: Exception writing request: ", [&] {
            return m_socket->writeString({request.data(), request.size()}, m_error) ==
                   int(request.size());
        }))
        return true;
    LOG(SOCK_PROXY, ERROR) << "HTTP: Error writing request: " << m_error;
    return false;
}

bool Conversation::readHead(Response& response) {
    char buffer[1024];
    for (size_t size = 0; size < largestHead;) {
        const int length = m_socket->readLine(buffer, sizeof buffer - 1, m_error);
        // Stays true only if the connection ended or failed before the status line and left
        // nothing in the buffer. Part of a line is already an answer.
        response.isMissing = response.status == 0 && !buffer[0] && (length < 0 || m_error != 0);
        if (m_error != 0) {
            LOG(SOCK_PROXY, ERROR) << "HTTP: Error reading response: " << m_error;
            return false;
        }
        if (length < 0) {
            LOG(SOCK_PROXY, DBG3) << "HTTP: Read EOF";
            break;
        }
        const std::string_view line(buffer, size_t(length));
        // Status 0 means that the status line is still to come. readStatusLine lets only 200 and
        // 407 pass, so this happens once.
        if (response.status == 0) {
            if (!readStatusLine(line, response))
                return false;
        } else if (line.empty()) {
            LOG(SOCK_PROXY, DBG3) << "Finished reading headers: " << size;
            return true;
        } else if (!readHeader(line, response)) {
            return false;
        }
        size += line.size();
    }
    LOG(SOCK_PROXY, ERROR) << "HTTP: Header length exceeded. Aborting";
    return false;
}

// Fails only for a length that can't be read. Headers it doesn't know are passed over.
bool Conversation::readHeader(std::string_view line, Response& response) {
    LOG(SOCK_PROXY, DBG3) << "Read header: " << line;
    std::string_view value = line;
    if (skip(value, "Content-Length: ")) {
        if (readNumber(value, response.contentLength))
            return true;
        LOG(SOCK_PROXY, ERROR) << "HTTP: Unable to read content length: " << line;
        return false;
    }
    if (skip(value, "Proxy-Authenticate: ")) {
        LOG(SOCK_PROXY, DBG3) << "HTTP: Proxy auth header found";
        // One entry for each header line, copied because the line lies in a buffer that the next
        // one overwrites.
        response.offers.emplace_back(value);
    }
    const bool isConnection = skip(value, "Connection: ");
    // "Connection" outranks "Proxy-Connection" in whatever order they come: it overwrites the
    // other, and once seen keeps it from being read. HTTP/1.0 must say "keep-alive" to stay open;
    // later versions stay open unless they say "close".
    if (isConnection || (!response.hasConnection && skip(value, "Proxy-Connection: ")))
        response.keepAlive = response.major == 1 && response.minor == 0
                                 ? startsWith(value, "keep-alive", false)
                                 : !startsWith(value, "close", false);
    response.hasConnection |= isConnection;
    return true;
}

bool Conversation::readRefusal(const Response& response) {
    if (response.offers.empty()) {
        LOG(SOCK_PROXY, ERROR)
            << "HTTP: Proxy requested authentication without specifying supported methods";
        return false;
    }
    // Set before a scheme is chosen, so that it also holds when none is left and the user has to
    // be asked.
    m_authRequired = true;
    if (!m_logon.choose(response.offers)) {
        LOG(SOCK_PROXY, ERROR)
            << "HTTP: Proxy requires authentication and no more methods or credentials are "
               "available";
        return false;
    }
    return succeeds("HTTP: Exception while draining response content: ",
                    [&] { return skipBody(response); });
}

// Leaves the connection ready for the next request, or closes it.
bool Conversation::skipBody(const Response& response) {
    if (!response.keepAlive) {
        // This is no failure: the next connect() opens a new connection.
        m_socket.reset();
        return true;
    }
    // A body of 32768 bytes is still drained; one of 32769 ends the whole attempt.
    if (response.contentLength > largestBody) {
        LOG(SOCK_PROXY, ERROR) << "HTTP: Response content more than " << largestBody
                               << ". Aborting (" << response.contentLength << ")";
        return false;
    }

    char buffer[8192];
    // Never reads more than is left, as what follows belongs to the next answer.
    for (uint64_t left = response.contentLength; left > 0;) {
        const int count = m_socket->read(CTCPSocket::WaitSome, buffer,
                                         int(std::min<uint64_t>(left, sizeof buffer)), m_error);
        if (count < 1) {
            LOG(SOCK_PROXY, ERROR)
                << "HTTP: Unexpected error draining response content: " << m_error;
            // The refusal itself was read in full, so the logon can go on over a new connection.
            m_socket.reset();
            return true;
        }
        left -= uint64_t(count);
    }
    if (response.contentLength > 0)
        return true;

    // There may be a body all the same, of a length that nobody has told. One that doesn't end soon
    // isn't worth the connection.
    const host::Waiting patience({std::chrono::seconds(1), m_wait.abort});
    int count = 0;
    while ((count = m_socket->read(CTCPSocket::NoWait, buffer, sizeof buffer, m_error)) > 0) {
        if (patience.over())
            break;
        // Gives more of the body time to arrive before the next look.
        interruptibleSleep(std::chrono::milliseconds(100));
    }
    // Only a count of 0 without an error shows a connection that has gone quiet and can be used
    // again. When patience ran out, count is still above 0, and the connection is closed.
    if (count != 0 || m_error != 0)
        m_socket.reset();
    return true;
}

}  // namespace

Tunnel connectThroughHttp(const ProxyCandidate& route, const host::Wait& wait) {
    return Conversation(route, wait).openTunnel();
}

}  // namespace net
