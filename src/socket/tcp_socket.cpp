#include "socket/tcp_socket.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <unistd.h>

#include <algorithm>
#include <boost/endian/buffers.hpp>
#include <cerrno>
#include <limits>

#include "host/socket_error.h"
#include "socket/failing_peers.h"
#include "socket/socket_watch.h"

using namespace std::chrono_literals;
using host::SocketError;

namespace {

// An address that is slow to answer may be dead: after this time the next one joins in.
constexpr std::chrono::milliseconds headStart = 250ms;

constexpr std::string_view messageTag = "msg:";

struct MessageHeader {
    char tag[4];
    boost::endian::little_int32_buf_t length;
};
static_assert(sizeof(MessageHeader) == 8);

// Whether a text is too long for one write; then that is the error.
bool isTooLong(std::string_view text, int& error) {
    const bool is = text.size() > size_t(std::numeric_limits<int>::max());
    if (is)
        error = SocketError::TooLarge;
    return is;
}

}  // namespace

CTCPSocket::~CTCPSocket() {
    CTCPSocket::close();
}

bool CTCPSocket::connect(const std::string& host, uint16_t port, const host::Wait& wait) {
    const char* const method = "CTCPSocket::connect";
    if (m_connected)
        fail(method, "already connected or awaiting connection");

    logSocketEvent("performing lookup on " + host);
    auto found = net::AddressList::lookup(host, net::AddressList::defaultFamily());
    if (found.addresses.empty()) {
        LOG(SOCK, NOTICE) << m_label << "Failed to resolve host " << host << " - status "
                          << found.status;
        m_connectError = found.status ? found.status : SocketError::HostUnknown;
        fail(method, "failed to lookup hostname in DNS -- " + host);
    }

    const SocketWatch watch(wait);
    std::vector<host::Descriptor> attempts;
    for (size_t i = 0; i < found.addresses.size(); ++i) {
        net::SocketAddress& address = found.addresses[i];
        address.setPort(port);
        LOG(SOCK, DBG1) << m_label << "(" << i << ") connecting to: " << host << ":" << port;
        if (host::Descriptor started = startConnecting(address))
            attempts.push_back(std::move(started));
        if (wait.limit == 0ms && !attempts.empty()) {
            adoptHandle(SOCKET(attempts[0].release()));
            m_connectError = SocketError::InProgress;
            return false;
        }
        const bool isLast = i + 1 == found.addresses.size();
        if (host::Descriptor first = takeFirst(attempts, {isLast ? -1ms : headStart})) {
            logSocketEvent("connected");
            donateConnectedSocketHandle(SOCKET(first.release()), host, port, {}, 0);
            return m_connected;
        }
        if (SocketWatch::over())
            break;
    }
    m_connectError = host::lastSocketError();
    return false;
}

// None when it fails at once.
host::Descriptor CTCPSocket::startConnecting(const net::SocketAddress& address) {
    host::Descriptor handle(::socket(address.family(), SOCK_STREAM | SOCK_CLOEXEC, 0));
    if (!handle) {  // as for IPv6 where the system has none
        LOG(SOCK, ERROR) << m_label << "error creating socket handle -- "
                         << errorText(host::keepSocketError());
        return handle;
    }
    adoptHandle(SOCKET(handle.get()));  // so that the log names it
    logSocketEvent("connecting");
    releaseHandle();
    if (::connect(handle.get(), address.get(), address.size) == 0)
        LOG(SOCK, DBG1) << "Socket " << static_cast<const void*>(this)
                        << " connected immediately after connect ran blockSocket(false) (0)";
    else if (host::keepSocketError() != SocketError::InProgress)
        return host::Descriptor();
    return handle;
}

// The first attempt that succeeds, which ends the others. None when time is up or all have failed.
host::Descriptor CTCPSocket::takeFirst(std::vector<host::Descriptor>& attempts,
                                       const host::Wait& wait) const {
    const SocketWatch watch(wait);
    while (!attempts.empty()) {
        std::vector<host::Watched> watched;
        for (const host::Descriptor& attempt : attempts)
            watched.push_back({attempt.get(), false, true});
        const int over = giveUp(SocketWatch::waitFor(watched));
        const auto ready = std::ranges::find(watched, true, &host::Watched::writable);
        if (over || ready == watched.end())
            break;
        const auto attempt = attempts.begin() + (ready - watched.begin());
        host::Descriptor ended = std::move(*attempt);
        attempts.erase(attempt);
        if (isConnectDone(ended.get())) {
            attempts.clear();
            return ended;
        }
    }
    return host::Descriptor();
}

bool CTCPSocket::isConnectDone(int handle) const {
    int pending = 0;
    socklen_t size = sizeof pending;
    if (getsockopt(handle, SOL_SOCKET, SO_ERROR, &pending, &size) != 0)
        LOG(SOCK, ERROR) << m_label << "getsockopt failed -- " << host::keepSocketError();
    if (pending == 0)
        return true;
    errno = pending;
    const int error = host::keepSocketError();
    LOG(SOCK, ERROR) << m_label << "socket error: " << error;
    return false;
}

void CTCPSocket::donateConnectedSocketHandle(SOCKET handle, const std::string& host, uint16_t port,
                                             const std::string& targetHost, uint16_t targetPort) {
    const char* const method = "CTCPSocket::_donateConnectedSocketHandle";
    if (m_connected) {
        ::close(int(handle));
        fail(method, "socket already connected or connect pending");
    }
    adoptHandle(handle);

    const auto ask = [&](auto call, const std::string& name) {
        net::SocketAddress address;
        if (call(int(handle), address.get(), &address.size) == 0)
            return address;
        const std::string text = errorText(host::keepSocketError());
        close();
        fail(method, "error calling " + name + " -- " + text);
    };
    const net::SocketAddress local = ask(getsockname, "getsockname");
    const net::SocketAddress peer = ask(getpeername, "getpeername");
    m_ends = {host, port, addressToString(local), addressToString(peer), peer.port(), {}, 0};
    setTargetHost(targetHost, targetPort);
    m_connected = true;
    logSocketEvent("handle donated");
}

int CTCPSocket::checkWatch() const {
    return giveUp(SocketWatch::over());
}

int CTCPSocket::waitFor(Event event) const {
    host::Watched socket{int(getHandle()), event == Readable, event == Writable};
    return giveUp(SocketWatch::waitFor({&socket, 1}));
}

int CTCPSocket::giveUp(host::ErrorCode over) const {
    if (!over)
        return 0;
    const bool isTimeout = over == host::Error::TimedOut;
    if (isTimeout && m_connected)
        LOG(NONE, WARNING) << "trip called - shutting down socket";
    ::shutdown(int(getHandle()), SHUT_RDWR);
    errno = isTimeout ? ETIMEDOUT : EINTR;
    return host::keepSocketError();
}

// Makes system calls until as much is transferred as is wanted, or one fails. Returns the number of
// bytes. -1: the peer closed the connection before the first.
template <class Call>
int CTCPSocket::transfer(WaitTypes wait, Event event, int length, int& error, Call call) {
    int total = 0;
    error = 0;
    while (total < length && (total == 0 || wait == WaitAll)) {
        if (wait != NoWait && (error = checkWatch()))
            break;
        const ssize_t count = call(total);
        if (count == 0)
            return total > 0 ? total : -1;
        if (count > 0) {
            total += int(count);
            continue;
        }
        error = host::keepSocketError();
        if (error != SocketError::WouldBlock)
            break;
        error = wait == NoWait ? 0 : waitFor(event);
        if (error || wait == NoWait)
            break;
    }
    return total;
}

int CTCPSocket::read(WaitTypes wait, void* buffer, int length, int& error) {
    checkTransfer("CTCPSocket::read", length);
    const int count = transfer(wait, Readable, length, error, [&](int done) {
        return recv(int(getHandle()), static_cast<char*>(buffer) + done, size_t(length - done), 0);
    });
    if (count > 0) {
        m_bytesRead += size_t(count);
        error = 0;
    }
    return count;
}

int CTCPSocket::write(WaitTypes wait, const void* data, int length, int& error) {
    checkTransfer("CTCPSocket::write", length);
    const int count = transfer(wait, Writable, length, error, [&](int done) {
        return send(int(getHandle()), static_cast<const char*>(data) + done, size_t(length - done),
                    MSG_NOSIGNAL);
    });
    m_bytesWritten += size_t(count);
    return error && errno == EPIPE ? -1 : count;
}

int CTCPSocket::writeString(std::string_view text, int& error) {
    return isTooLong(text, error) ? 0 : write(WaitAll, text.data(), int(text.size()), error);
}

int CTCPSocket::readLine(char* buffer, int size, int& error) {
    checkTransfer("CTCPSocket::readLine", size);
    error = 0;
    int length = 0;
    int count = 1;
    while (count > 0) {
        if (length >= size - 1) {
            error = -1;
            break;
        }
        count = read(WaitAll, buffer + length, 1, error);
        if (count > 0 && buffer[length] == '\n')
            break;
        length += std::max(count, 0);
    }
    if (length > 0 && buffer[length - 1] == '\r')
        --length;
    buffer[length] = 0;
    return count < 0 ? -1 : length;
}

bool CTCPSocket::writeMsg(std::string_view message, int& error) {
    if (isTooLong(message, error))
        return false;
    MessageHeader header;
    messageTag.copy(header.tag, sizeof header.tag);
    header.length = int(message.size());
    if (write(WaitAll, &header, sizeof header, error) != sizeof header) {
        LOG(SOCK, ERROR) << m_label << "writeMsg failed to write prefix (errno: " << error << ")";
        return false;
    }
    if (writeString(message, error) != int(message.size())) {
        LOG(SOCK, ERROR) << m_label << "writeMsg failed to write message (errno: " << error << ")";
        return false;
    }
    return true;
}

bool CTCPSocket::readMsg(std::string& message, int maxSize, int& error) {
    MessageHeader header;
    if (read(WaitAll, &header, sizeof header, error) != sizeof header) {
        LOG(SOCK, ERROR) << m_label << "readMsg failed to read the prefix (errno: " << error << ")";
        return false;
    }
    if (messageTag != std::string_view(header.tag, sizeof header.tag)) {
        LOG(SOCK, ERROR) << m_label << "readMsg failed to read the expected tag value";
        error = -2;
        return false;
    }
    const int length = header.length.value();
    if (length < 0 || length >= maxSize) {
        LOG(SOCK, ERROR) << m_label << "readMsg failed -- size too big (msgSize: " << length
                         << ", maxMsgSize: " << maxSize << ")";
        error = -1;
        return false;
    }
    message.resize(size_t(length));
    if (length > 0 && read(WaitAll, message.data(), length, error) != length) {
        LOG(SOCK, ERROR) << m_label << "readMsg failed to read the payload (errno: " << error
                         << ")";
        return false;
    }
    return true;
}

void CTCPSocket::setSocketOption(Option option, bool value) {
    if (!m_connected)
        fail("CTCPSocket::setSocketOption", "socket must be connected to set this option");
    const int number = value;
    if (option == NoDelay)
        setsockopt(int(getHandle()), IPPROTO_TCP, TCP_NODELAY, &number, sizeof number);
    else
        setsockopt(int(getHandle()), SOL_SOCKET, SO_KEEPALIVE, &number, sizeof number);
}

bool CTCPSocket::hasLostItsAddress() const {
    net::SocketAddress own;
    if (getsockname(int(getHandle()), own.get(), &own.size) != 0)
        return false;
    own.setPort(0);
    const host::Descriptor probe(::socket(own.family(), SOCK_DGRAM | SOCK_CLOEXEC, 0));
    return probe && bind(probe.get(), own.get(), own.size) != 0 && errno == EADDRNOTAVAIL;
}

void CTCPSocket::setTargetHost(const std::string& host, uint16_t port) {
    m_ends.targetHost = host;
    m_ends.targetPort = host.empty() ? 0 : port;
}

void CTCPSocket::tryPeerLast() const {
    if (m_connected && SocketWatch::over() != host::Error::Cancelled)
        net::setFailing(m_ends.peerAddress);
}

void CTCPSocket::close() {
    if (m_connected)
        logSocketEvent("close");
    m_ends = {};
    m_connected = false;
    ASocket::close();
}

void CTCPSocket::shutdown(int how) {
    if (getHandle() != invalidSocket)
        logSocketEvent("shutdown(" + std::to_string(how) + ")");
    ASocket::shutdown(how);
}

void CTCPSocket::logSocketEvent(std::string_view event, tavlo::Level level) const {
    if (!tavlo::isEnabled(tavlo::Category::SOCK, level))
        return;
    tavlopp_ostream line(tavlo::Category::SOCK, level);
    line << m_label << "SOCKET EVENT -- " << static_cast<const void*>(this) << " -- " << getHandle()
         << " -- " << getTargetHost();
    if (getTargetPort() != 0)
        line << ":" << getTargetPort();
    line << " -- " << event;
}

void CTCPSocket::checkTransfer(std::string_view method, int length) const {
    if (length < 0)
        fail(method, "length is negative: " + std::to_string(length));
    if (!m_connected)
        fail(method, "not connected");
}
