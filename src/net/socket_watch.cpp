#include "net/socket_watch.h"

#include <fcntl.h>
#include <sys/socket.h>

#include "host/descriptor.h"
#include "runtime/clocks.h"

SocketWatch::SocketWatch(const ASocket& socket, int timeoutMs, const AbortFlag& abort) {
    host::Descriptor handle(fcntl(int(socket.getHandle()), F_DUPFD_CLOEXEC, 0));
    const host::Waiting waiting({std::chrono::milliseconds(timeoutMs), &abort});
    m_thread.start("sock_watch", [handle = std::move(handle), waiting] {
        while (!waiting.over()) {
            if (!interruptibleSleep(std::chrono::milliseconds(100)))
                return;
        }
        shutdown(handle.get(), SHUT_RDWR);
    });
}
