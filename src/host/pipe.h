#pragma once

#include <sys/types.h>

#include <cstddef>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "host/access.h"
#include "host/descriptor.h"
#include "host/error.h"
#include "host/files.h"
#include "host/socket_wait.h"
#include "host/wait.h"

// Connections between processes of this machine, by a name. Both ends can tell who the other is.
namespace host {

struct Peer {
    pid_t process;
    std::string userId;
    std::string accountableUser;  // see host/user.h
};

// What a read gives: whatever bytes have come, or one write of the other end, as it was. Such a
// message can have 200 kB at most.
enum class PipeMode { Bytes, Messages };

// One end of a connection. One thread may read while others write.
class Pipe {
public:
    // Never waits. NotFound: nobody listens, NotAllowed, or Busy: the listener is.
    static Result<Pipe> connect(std::string_view name);

    Pipe(Pipe&& other) noexcept;
    Pipe& operator=(Pipe&& other) noexcept;
    ~Pipe();

    // Up to as many bytes as fit, as soon as there are some. Disconnected: the other end is closed
    // and has left no more. MoreData: the next message doesn't fit, and is still there.
    Result<size_t> read(std::span<char> buffer, Wait wait);

    // A write that has begun is never broken off: when time is up it counts as done, and the rest
    // follows as soon as the peer takes it. The next write waits for that; TimedOut: in vain.
    // Disconnected: the peer is gone.
    ErrorCode write(std::string_view bytes, Wait wait);

    // The process that connected or, seen from there, the one that opened the listener. It may
    // hand its end on and become another program: give rights by user, not by program.
    Result<Peer> peer() const;

    // Ends reads and writes that wait on other threads and fails all later ones. Returns how many
    // bytes that counted as written never left.
    size_t close();

private:
    friend class PipeListener;
    struct Connection;

    explicit Pipe(Descriptor socket);

    std::unique_ptr<Connection> m_connection;
};

// Has a name for itself while it lives, also against processes that want it later.
class PipeListener {
public:
    // Clients can connect from here on. NotAllowed: another process has the name.
    static Result<PipeListener> open(std::string_view name, const AccessRule& rule,
                                     PipeMode mode = PipeMode::Bytes);

    Result<Pipe> accept(Wait wait);
    // Ends an accept() that waits on another thread, and all later ones, with Cancelled. The name
    // stays taken.
    void close() { m_wakeUp.signal(); }

private:
    PipeListener(FileLock name, Descriptor socket);

    FileLock m_name;
    Descriptor m_socket;
    WakeUp m_wakeUp;  // signalled for good
};

}  // namespace host
