#include "host/pipe.h"

#include <fcntl.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>

#include <cerrno>
#include <condition_variable>
#include <mutex>
#include <thread>
#include <utility>

#include "host/root.h"
#include "host/socket_wait.h"
#include "host/user.h"

namespace host {

using std::chrono::milliseconds;

namespace {

// Where a pipe lies. The address of a socket has little room, so it names the opened folder.
struct Place {
    Descriptor folder;
    sockaddr_un address{AF_UNIX, {}};

    const char* path() const { return address.sun_path; }
    const sockaddr* socketAddress() const { return reinterpret_cast<const sockaddr*>(&address); }
};

Result<Place> placeOf(std::string_view name, const std::string& folder) {
    Place place{Descriptor(open(folder.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC))};
    if (!place.folder)
        return Failure{fromErrno(errno)};
    const std::string path =
        "/proc/self/fd/" + std::to_string(place.folder.get()) + "/" + std::string(name);
    if (name.empty() || name.find('/') != name.npos || path.size() >= sizeof place.address.sun_path)
        return Failure{Error::BadName};
    path.copy(place.address.sun_path, path.size());
    return place;
}

Descriptor makeSocket(PipeMode mode) {
    const int type = mode == PipeMode::Messages ? SOCK_SEQPACKET : SOCK_STREAM;
    return Descriptor(socket(AF_UNIX, type | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
}

bool hasMessages(const Descriptor& socket) {
    int type = 0;
    socklen_t size = sizeof type;
    getsockopt(socket.get(), SOL_SOCKET, SO_TYPE, &type, &size);
    return type == SOCK_SEQPACKET;
}

Result<Descriptor> connectIn(const std::string& root, std::string_view name) {
    const auto place = placeOf(name, runFolder(root));
    if (!place)
        return Failure{place.code()};
    Descriptor socket;
    int error = 0;
    for (const PipeMode mode : {PipeMode::Bytes, PipeMode::Messages}) {
        socket = makeSocket(mode);
        if (!socket)
            return Failure{fromErrno(errno)};
        error =
            connect(socket.get(), place->socketAddress(), sizeof place->address) == 0 ? 0 : errno;
        if (error != EPROTOTYPE)  // the listener's mode is the other
            break;
    }
    if (error) {
        if (error == ECONNREFUSED)  // left behind by a process that has ended
            return Failure{Error::NotFound};
        return Failure{error == EAGAIN ? Error::Busy : fromErrno(error)};
    }
    fcntl(socket.get(), F_SETFL, 0);  // from here on each call says whether it waits
    return socket;
}

// Takes what was sent off the front of `bytes`.
ErrorCode sendAll(int socket, std::string_view& bytes, const Waiting& waiting) {
    ErrorCode error = Error::None;
    const ErrorCode over = waitUntil(waiting, [&](auto slice) {
        while (!bytes.empty()) {
            const ssize_t sent =
                send(socket, bytes.data(), bytes.size(), MSG_DONTWAIT | MSG_NOSIGNAL);
            if (sent >= 0) {
                bytes.remove_prefix(sent);
            } else if (errno == EAGAIN) {
                Watched watched{socket, false, true};
                waitForSockets({&watched, 1}, {slice});
                return false;
            } else if (errno != EINTR) {
                error = fromErrno(errno);
                break;
            }
        }
        return true;
    });
    return error ? error : over;
}

}  // namespace

struct Pipe::Connection {
    explicit Connection(Descriptor end)
        : socket(std::move(end)), isForMessages(hasMessages(socket)) {}
    ~Connection() { shutdown(socket.get(), SHUT_RDWR); }  // ends `rest`

    ErrorCode beginWriting(const Waiting& waiting) {
        std::unique_lock lock(mutex);
        const ErrorCode over = waitFor(written, lock, waiting, [this] { return !isWriting; });
        isWriting |= !over;
        return over;
    }
    void endWriting(size_t bytesLost = 0) {
        const std::lock_guard lock(mutex);
        isWriting = false;
        lost += bytesLost;
        written.notify_all();
    }
    // Takes the writing over.
    void sendLater(std::string_view bytes) {
        const std::lock_guard lock(mutex);  // until `rest` is the new thread
        rest = std::jthread([this, copy = std::string(bytes)] {
            std::string_view left = copy;
            sendAll(socket.get(), left, Wait{});
            endWriting(left.size());
        });
    }

    const Descriptor socket;
    const bool isForMessages;

    std::mutex mutex;
    std::condition_variable written;
    bool isWriting = false;
    size_t lost = 0;
    std::jthread rest;  // sends what a write had no time for
};

Pipe::Pipe(Descriptor socket) : m_connection(std::make_unique<Connection>(std::move(socket))) {}

Pipe::Pipe(Pipe&& other) noexcept = default;
Pipe& Pipe::operator=(Pipe&& other) noexcept = default;
Pipe::~Pipe() = default;

Result<Pipe> Pipe::connect(std::string_view name) {
    auto socket = connectIn(ownRoot(), name);
    if (socket.code() == Error::NotFound)
        socket = connectIn(machineRoot(), name);
    if (!socket)
        return Failure{socket.code()};
    return Pipe(*std::move(socket));
}

Result<size_t> Pipe::read(std::span<char> buffer, Wait wait) {
    Connection& connection = *m_connection;
    const int socket = connection.socket.get();
    ssize_t count = 0;
    const bool mayBlock = wait.limit.count() < 0 && !wait.abort;
    const int onlyLook = connection.isForMessages ? MSG_PEEK | MSG_TRUNC : 0;  // gives the length
    const ErrorCode over = waitUntil(wait, [&](auto slice) {
        // One call that waits by itself, when only the other end or close() can end it.
        count =
            recv(socket, buffer.data(), buffer.size(), (mayBlock ? 0 : MSG_DONTWAIT) | onlyLook);
        if (count >= 0 || (errno != EAGAIN && errno != EINTR))
            return true;
        if (!mayBlock) {
            Watched watched{socket, true, false};
            waitForSockets({&watched, 1}, {slice});
        }
        return false;
    });
    if (over)
        return Failure{over};
    if (onlyLook && count > ssize_t(buffer.size()))
        return Failure{Error::MoreData};
    if (onlyLook && count > 0)
        recv(socket, buffer.data(), buffer.size(), MSG_DONTWAIT);
    if (count > 0)
        return size_t(count);
    return Failure{count == 0 ? Error::Disconnected : fromErrno(errno)};
}

ErrorCode Pipe::write(std::string_view bytes, Wait wait) {
    const Waiting waiting(wait);
    if (const ErrorCode over = m_connection->beginWriting(waiting))
        return over;
    const ErrorCode error = sendAll(m_connection->socket.get(), bytes, waiting);
    if (error != Error::TimedOut && error != Error::Cancelled) {
        m_connection->endWriting();
        return error;
    }
    try {
        m_connection->sendLater(bytes);
    } catch (const std::exception&) {  // no thread or no memory to be had
        shutdown(m_connection->socket.get(), SHUT_RDWR);
        m_connection->endWriting();
        return Error::OutOfMemory;
    }
    return error == Error::TimedOut ? 0 : error;
}

Result<Peer> Pipe::peer() const {
    if (const auto forced = forcedFailure("pipe.peer"))
        return Failure{*forced};
    ucred peer;
    socklen_t size = sizeof peer;
    if (getsockopt(m_connection->socket.get(), SOL_SOCKET, SO_PEERCRED, &peer, &size) != 0)
        return Failure{fromErrno(errno)};
    return Peer{peer.pid, userId(peer.uid), accountableUser(peer.uid)};
}

size_t Pipe::close() {
    Connection& connection = *m_connection;
    shutdown(connection.socket.get(), SHUT_RDWR);
    std::unique_lock lock(connection.mutex);
    connection.written.wait(lock, [&] { return !connection.isWriting; });
    return connection.lost;
}

PipeListener::PipeListener(FileLock name, Descriptor socket)
    : m_name(std::move(name)), m_socket(std::move(socket)) {}

Result<PipeListener> PipeListener::open(std::string_view name, const AccessRule& rule,
                                        PipeMode mode) {
    constexpr int waitingClients = 64;
    const std::string folder = makeFolder(runFolder(ownRoot()), 0755);
    const auto place = placeOf(name, folder);
    if (!place)
        return Failure{place.code()};
    auto lock = FileLock::take(folder + std::string(name) + ".lock", {milliseconds(0)});
    if (!lock)
        return Failure{lock.code() == Error::TimedOut ? Error::NotAllowed : lock.code()};

    unlink(place->path());  // of an earlier listener
    Descriptor socket = makeSocket(mode);
    // Nobody can connect before the last step.
    if (!socket || bind(socket.get(), place->socketAddress(), sizeof place->address) != 0 ||
        chmod(place->path(), rule.pipeMode()) != 0 || listen(socket.get(), waitingClients) != 0)
        return Failure{fromErrno(errno)};
    return PipeListener(*std::move(lock), std::move(socket));
}

Result<Pipe> PipeListener::accept(Wait wait) {
    Descriptor socket;
    ErrorCode error = Error::None;
    const ErrorCode over = waitUntil(wait, [&](auto slice) {
        socket = Descriptor(accept4(m_socket.get(), nullptr, nullptr, SOCK_CLOEXEC));
        if (!socket && errno != EAGAIN && errno != EINTR && errno != ECONNABORTED)
            error = fromErrno(errno);
        if (socket || error)
            return true;
        Watched watched{m_socket.get(), true, false};
        waitForSockets({&watched, 1}, {slice}, &m_wakeUp);
        return m_wakeUp.isSignalled();
    });
    if (error || over)
        return Failure{error ? error : over};
    if (!socket)
        return Failure{Error::Cancelled};
    return Pipe(std::move(socket));
}

}  // namespace host
