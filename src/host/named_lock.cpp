#include "host/named_lock.h"

#include <fcntl.h>
#include <openssl/evp.h>
#include <poll.h>
#include <sys/stat.h>

#include <cerrno>
#include <cstdlib>
#include <map>
#include <mutex>
#include <optional>
#include <string>

#include "host/root.h"
#include "host/session.h"
#include "text/hex.h"

namespace host {

namespace {

// Names come from paths and may be long, so their digest names the file.
std::string fileName(std::string_view name) {
    unsigned char digest[EVP_MAX_MD_SIZE];
    size_t size = 0;
    EVP_Q_digest(nullptr, "SHA1", nullptr, name.data(), name.size(), digest, &size);
    return toHex({reinterpret_cast<const char*>(digest), size});
}

std::string userRunFolder() {
    return makeFolder(runFolder(userRoot(currentUid())), 0700);
}

// Without the ending: ".lock" is the lock, ".end" the holder's pipe for requests.
std::string instancePath(std::string_view name, InstanceLock::Reach reach) {
    if (reach == InstanceLock::Reach::System)
        return makeFolder(runFolder(ownRoot()), 0755) + fileName(name);
    const std::string file = fileName(std::string(name) + " on " + ownDesktop());
    // A home may be full or read-only.
    const std::string runtimeFolder = fromEnvironment("XDG_RUNTIME_DIR");
    if (fromEnvironment("HARLEN_HOST_ROOT").empty() && isPrivateFolder(runtimeFolder))
        return runtimeFolder + "/harlen-" + file;
    return userRunFolder() + file;
}

}  // namespace

Result<InstanceLock> InstanceLock::take(std::string_view name, Reach reach) {
    const std::string path = instancePath(name, reach);
    auto lock = FileLock::take(path + ".lock", {std::chrono::milliseconds(0)});
    if (!lock)
        return Failure{lock.code() == Error::TimedOut ? Error::Exists : lock.code()};

    const std::string pipe = path + ".end";
    if (mkfifo(pipe.c_str(), 0600) != 0 && errno != EEXIST)
        return Failure{fromErrno(errno)};
    // Open for writing, too, so that it doesn't end with the first who asks.
    Descriptor requests(open(pipe.c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC));
    if (!requests)
        return Failure{fromErrno(errno)};
    return InstanceLock(*std::move(lock), std::move(requests));
}

void InstanceLock::askToEnd(std::string_view name, Reach reach) {
    // Fails when nobody holds the lock.
    const Descriptor requests(
        open((instancePath(name, reach) + ".end").c_str(), O_WRONLY | O_NONBLOCK | O_CLOEXEC));
    if (requests) [[maybe_unused]]
        const ssize_t sent = write(requests.get(), "", 1);
}

bool InstanceLock::waitForRequest(Wait wait) {
    pollfd request{m_requests.get(), POLLIN, 0};  // the request stays in the pipe
    return !waitUntil(wait, [&](auto slice) { return poll(&request, 1, int(slice.count())) > 0; });
}

struct NamedMutex::State {
    explicit State(std::string file) : path(std::move(file)) {}

    // The same for all objects of this path, for as long as the program runs.
    static State& of(const std::string& path) {
        static std::mutex mutex;
        static auto& states = *new std::map<std::string, State>;
        const std::lock_guard lock(mutex);
        return states.try_emplace(path, path).first->second;
    }

    const std::string path;
    std::recursive_timed_mutex threads;
    int depth = 0;                      // how often its thread has locked it
    std::optional<FileLock> processes;  // that thread's
};

NamedMutex::NamedMutex(std::string_view name)
    : m_state(State::of(userRunFolder() + fileName(name) + ".lock")) {}

NamedMutex::Lock NamedMutex::hold(const Wait& wait) {
    const Waiting waiting(wait);
    auto threads = lockWithin(m_state.threads, waiting);
    if (!threads)
        return {};
    if (m_state.depth == 0) {
        auto processes = FileLock::take(m_state.path, waiting.rest());
        if (!processes)
            return {};
        m_state.processes = *std::move(processes);
    }
    ++m_state.depth;
    threads.release();
    return Lock(*this, std::adopt_lock);
}

void NamedMutex::unlock() {
    if (--m_state.depth == 0)
        m_state.processes.reset();
    m_state.threads.unlock();
}

}  // namespace host
