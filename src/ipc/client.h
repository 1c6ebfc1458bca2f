#pragma once

#include <chrono>
#include <memory>
#include <stdexcept>
#include <string>
#include <string_view>

#include "host/error.h"
#include "ipc/message_stream.h"

namespace ipc {

class ClientException : public std::runtime_error {
    using std::runtime_error::runtime_error;
};

// The server has let the client wait for too long.
class ClientBusyException : public ClientException {
public:
    ClientBusyException() : ClientException("Failed to open named pipe -- busy for too long") {}
};

class ClientOpenException : public ClientException {
public:
    explicit ClientOpenException(host::ErrorCode code)
        : ClientException("Failed to open named pipe. " + std::to_string(code)), m_code(code) {}

    host::ErrorCode code() const { return m_code; }  // NotFound: nobody listens, or NotAllowed

private:
    host::ErrorCode m_code;
};

// Connects to the endpoint that a Server listens on, and waits so long while that is busy. It
// doesn't check who that is: ask the stream's peerIdentity() before you send a secret. Throws a
// ClientException.
std::unique_ptr<MessageStream> connect(std::string_view endpoint,
                                       std::chrono::milliseconds timeout = std::chrono::seconds(2));

// What the system calls an endpoint.
std::string pipeName(std::string_view endpoint);

}  // namespace ipc
