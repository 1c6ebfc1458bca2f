#pragma once

#include <arpa/inet.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/socket.h>

#include <stdexcept>
#include <string>
#include <thread>

#include "host/descriptor.h"
#include "host/test_network.h"
#include "host/testing.h"

namespace host {

// Makes a call on a thread of its own, in a network where none of the three name servers answers.
// False: it takes the right to make a network.
template <class Call>
bool whereDnsIsSilent(TestHost& machine, Call call) {
    bool isPossible = false;
    std::thread([&] {
        const TestNetwork network;
        if (!network || unshare(CLONE_NEWNS) != 0)
            return;
        isPossible = true;
        const Descriptor servers(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
        const sockaddr_in port{AF_INET, htons(53), {htonl(INADDR_ANY)}, {}};
        machine.system("/etc/resolv.conf",
                       "search corp.example\nnameserver 127.0.0.1\n"
                       "nameserver 127.0.0.2\nnameserver 127.0.0.3\n");
        const std::string file = machine.path() + "system/etc/resolv.conf";
        if (bind(servers.get(), reinterpret_cast<const sockaddr*>(&port), sizeof port) != 0 ||
            mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0 ||
            mount(file.c_str(), "/etc/resolv.conf", nullptr, MS_BIND, nullptr) != 0)
            throw std::runtime_error("can't silence DNS");
        call();
    }).join();
    return isPossible;
}

}  // namespace host
