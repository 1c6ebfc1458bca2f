#pragma once

#include <functional>
#include <memory>
#include <string>

#include "ipc/message_stream.h"
#include "platform/file_perms.h"
#include "runtime/thread.h"

namespace ipc {

// Lets other processes of this machine connect to a name.
class Server {
public:
    using StreamHandler = std::function<void(std::unique_ptr<MessageStream>)>;

    // Clients can connect when it returns or, where the system has no place for the name, as soon
    // as it has. The handler gets each connection on the server's own thread, where the next client
    // waits for it; what it throws costs only that connection. Throws std::runtime_error when the
    // server listens already, and when another process keeps the name for more than five seconds.
    void listen(const std::string& name, const FilePerms& perms, StreamHandler handler);

    // Connections that were handed over stay. The server may listen again.
    void close();

private:
    CThread m_thread;
};

}  // namespace ipc
