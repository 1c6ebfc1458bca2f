#include "accounts/info.h"

#include <utility>

#include "host/accounts/accounts.h"
#include "socket/address.h"
#include "socket/local_network.h"

bool net::isLocalMachineName(const std::string& name) {
    Bytes address;
    return isAddress(addressStringToBytes(name, &address)) ? LocalAddressCache().contains(address)
                                                           : host::isThisMachine(name);
}

netscan::ComputerInfo::ComputerInfo(std::string machineName)
    : name(std::move(machineName)), isRemote(!net::isLocalMachineName(name)) {}
