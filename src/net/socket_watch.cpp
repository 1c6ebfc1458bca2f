#include "net/socket_watch.h"

#include <fcntl.h>
#include <sys/socket.h>

#include "host/descriptor.h"
#include "runtime/clocks.h"

SocketWatch::SocketWatch(const ASocket& socket, int timeoutMs, const AbortFlag& abort) {
    host::Descriptor handle(fcntl(int(socket.getHandle()), F_DUPFD_CLOEXEC, 0));
    const clocks::Deadline deadline(timeoutMs);
    m_thread.start("sock_watch", [handle = std::move(handle), deadline, &abort] {
        while (!abort && !deadline.isPassed()) {
            if (!AThread::sleep(0, 100))
                return;
        }
        shutdown(handle.get(), SHUT_RDWR);
    });
}
