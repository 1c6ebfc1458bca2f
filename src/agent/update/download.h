#pragma once

#include <cstdint>
#include <functional>

#include "platform/path.h"
#include "socket/tcp_socket.h"

constexpr int64_t largestInstaller = 2147483647;

// Stores what the connection brings until it ends. A part of an installer lacks the signature,
// which stands at the end. `size` is what the appliance has announced, or 0, and only tells how far
// it is: in the log, and to `progress` after each piece. Throws std::runtime_error and leaves no
// file when there is more than the disk or `largest` allow, when nothing comes for ten minutes or
// next to nothing for half an hour, or when the thread is asked to stop; and what `progress`
// throws.
CPath downloadInstaller(
    CTCPSocket& socket, int64_t size,
    const std::function<void(int64_t bytes, int64_t size)>& progress = [](int64_t, int64_t) {},
    int64_t largest = largestInstaller);
