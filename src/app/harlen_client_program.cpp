// The agent's one program. What it does depends on its options, see dispatch.cpp.

#include <fcntl.h>
#include <malloc.h>
#include <openssl/crypto.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <cstdlib>

#include "app/dispatch.h"
#include "host/files.h"
#include "host/root.h"
#include "log/config.h"
#include "runtime/thread.h"
#include "socket/udp_log_outlet.h"
#include "wire/classes.h"

namespace {

// Else the first files that are opened would be taken for them.
void openMissingStandardStreams() {
    int file;
    do {
        file = open("/dev/null", O_RDWR);
    } while (file >= 0 && file <= STDERR_FILENO);
    close(file);
}

// While the first name server is silent, the second is asked after 5 s otherwise, which is when
// most here has stopped waiting for the answer. In all, names may take as long as before.
void askNextNameServerSooner() {
    const auto isSet = [](const std::string& line) {
        return line.starts_with("options") && line.find("timeout:") != line.npos;
    };
    if (std::ranges::none_of(host::linesOf(host::systemPath("/etc/resolv.conf")), isSet))
        setenv("RES_OPTIONS", "timeout:2 attempts:5", false);
}

}  // namespace

int main() {
    mallopt(M_ARENA_MAX, 1);  // many threads that hardly allocate
    openMissingStandardStreams();
    askNextNameServerSooner();
    signal(SIGPIPE, SIG_IGN);
    OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr);
    AThread::initMainThread();
    registerUDPLogOutlet();
    wire::registerClasses();

    const int exitCode = dispatch(CCmdLineArgs::current());
    // Nothing is tidied up, as other threads may be at work.
    tavlo::flush();
    _exit(exitCode);
}
