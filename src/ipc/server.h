#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <string>

#include "ipc/message_delivery_stream.h"
#include "ipc/message_stream.h"
#include "platform/file_perms.h"
#include "runtime/context.h"
#include "runtime/thread.h"

namespace ipc {

// Lets other processes of this machine connect to a name.
class Server {
public:
    using StreamHandler = std::function<void(std::unique_ptr<MessageStream>)>;
    using DeliveryStreamHandler = std::function<void(std::unique_ptr<MessageDeliveryStream>)>;

    Server() = default;
    ~Server() { close(); }

    // Clients can connect when it returns. The handler gets each connection on the server's own
    // thread, where the next client waits for it; what it throws costs only that connection.
    // Throws std::runtime_error when the server listens already, and when another process keeps
    // the name for more than five seconds.
    void listen(const std::string& name, const FilePerms& perms, StreamHandler handler);
    // The handler connects the stream's signals and calls its ready().
    void listen(const std::string& name, const FilePerms& perms, DeliveryStreamHandler handler,
                ev::ContextInterface* context);

    std::string name() const;  // empty when not listening

    // Connections that were handed over stay.
    void close();

private:
    mutable std::mutex m_mutex;
    std::string m_name;
    CThread m_thread;
};

}  // namespace ipc
