/*
 * Sends each log line as a datagram of its own; a receiver that can't be parsed throws when the
 * output is set up.
 */
#include "socket/udp_log_outlet.h"

#include <stdexcept>

#include "log/config.h"
#include "socket/host_port_pair.h"
#include "socket/udp_socket.h"

void registerUDPLogOutlet() {
    tavlo::registerOutlet("udp:", [](std::string_view rest) -> tavlo::LineWriter {
        const auto receiver = net::parseHostPortPair(rest);
        if (!receiver)
            throw std::runtime_error("no host and port: udp:" + std::string(rest));
        // Copies the receiver, as the writer outlives this call.
        return [receiver = *receiver](std::string_view line) {
            CUDPSocket::sendUDP(receiver.host(), receiver.port(), line, CUDPSocket::Blocking);
        };
    });
}
