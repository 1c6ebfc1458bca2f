#pragma once

#include <string>
#include <vector>

#include "socket/address.h"

namespace net {

// What makes a network card with that hardware address switch its machine on. Some also want a
// password. Empty when the address has less than six bytes.
std::string generateMagicPacket(const Bytes& hardwareAddress, const std::string& password);

// Sends one for each address to all networks that this machine is in, a hundred a second, and ends
// when the calling thread is asked to stop. Nobody answers; what fails is logged.
void sendWakeupMessage(const std::vector<Bytes>& hardwareAddresses, const std::string& password);

}  // namespace net
