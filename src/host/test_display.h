#pragma once

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <sys/un.h>
#include <unistd.h>

#include <cstddef>
#include <string>
#include <thread>

#include "host/descriptor.h"

namespace host {

// An X display to which programs can connect, and no more. Its number is that of this process.
class TestDisplay {
public:
    // Nobody answers those who connect, and when so many wait there is no room for more.
    explicit TestDisplay(uid_t user = geteuid(), int room = 100) {
        // Its server is whoever listens.
        std::thread([&] {
            syscall(SYS_setresuid, -1, user, -1);
            const std::string path = std::string(1, '\0') + "/tmp/.X11-unix/X" + name().substr(1);
            sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
            path.copy(address.sun_path, sizeof address.sun_path);
            EXPECT_EQ(bind(m_socket.get(), reinterpret_cast<const sockaddr*>(&address),
                           socklen_t(offsetof(sockaddr_un, sun_path) + path.size())),
                      0);
            EXPECT_EQ(listen(m_socket.get(), room - 1), 0);
        }).join();
    }

    static std::string name() { return ":" + std::to_string(getpid()); }

private:
    const Descriptor m_socket{socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0)};
};

// An entry of a file that XAUTHORITY names, as log-ons write it for the machine's own displays.
inline std::string cookie(const std::string& machine, const std::string& secret) {
    std::string entry{1, 0};
    for (const std::string& text :
         {machine, std::string("0"), std::string("MIT-MAGIC-COOKIE-1"), secret})
        entry += std::string{0, char(text.size())} + text;
    return entry;
}

}  // namespace host
