// harlen-pac FILE URL HOST
//
// Runs the proxy script in the file and replaces it by the answer. Nothing here trusts the script,
// and whoever starts this program shouldn't trust the answer. Exit code 1: there is none.

#include <arpa/inet.h>
#include <duktape.h>
#include <fcntl.h>
#include <grp.h>
#include <ifaddrs.h>
#include <malloc.h>
#include <net/if.h>
#include <netdb.h>
#include <nss.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <string>

#include "host/proxy/pac_functions.h"

namespace {

constexpr rlim_t processorSeconds = 5, longestAnswer = 8192;
constexpr size_t mostMemory = 256 << 20;

bool dropRights() {
    constexpr id_t nobody = 65534;
    const bool dropped =
        geteuid() != 0 || (setgroups(0, nullptr) == 0 && setresgid(nobody, nobody, nobody) == 0 &&
                           setresuid(nobody, nobody, nobody) == 0);
    return dropped && prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) == 0;
}

// At the first limit a signal tells why, the second is final. What has been lower can't be raised:
// many machines, and sudo, allow no core dumps at all.
bool limit(__rlimit_resource resource, rlim_t most) {
    rlimit limits{};
    getrlimit(resource, &limits);
    limits = {std::min(most, limits.rlim_max), std::min(most + 1, limits.rlim_max)};
    return setrlimit(resource, &limits) == 0;
}

bool setLimits() {
    return limit(RLIMIT_CORE, 0) && limit(RLIMIT_CPU, processorSeconds) &&
           limit(RLIMIT_FSIZE, longestAnswer) && limit(RLIMIT_NPROC, 0);
}

// Memory is counted here, as a limit on address space would also count what the program maps
// without using it.
size_t memoryInUse = 0;

void release(void*, void* memory) {
    memoryInUse -= malloc_usable_size(memory);
    free(memory);
}

void* resize(void*, void* old, size_t size) {
    const size_t oldSize = malloc_usable_size(old);
    if (size > mostMemory || memoryInUse - oldSize > mostMemory - size)
        return nullptr;
    void* memory = realloc(old, size);  // none for a size of 0
    if (memory || size == 0)
        memoryInUse += malloc_usable_size(memory) - oldSize;
    return memory;
}

void* allocate(void* data, size_t size) {
    return resize(data, nullptr, size);
}

duk_ret_t pushAddress(duk_context* script, const sockaddr* address) {
    duk_push_string(script, inet_ntoa(reinterpret_cast<const sockaddr_in*>(address)->sin_addr));
    return 1;
}

duk_ret_t dnsResolve(duk_context* script) {
    addrinfo hints{};
    hints.ai_family = AF_INET;
    hints.ai_socktype = SOCK_STREAM;
    addrinfo* found = nullptr;
    const char* const host = duk_get_string(script, 0);  // none: another lookup had no answer
    if (!host || getaddrinfo(host, nullptr, &hints, &found) != 0) {
        duk_push_null(script);
        return 1;
    }
    pushAddress(script, found->ai_addr);
    freeaddrinfo(found);
    return 1;
}

// That of the first interface in use.
sockaddr_in anyAddress() {
    sockaddr_in found{AF_INET, 0, {htonl(INADDR_LOOPBACK)}, {}};
    ifaddrs* all = nullptr;
    getifaddrs(&all);
    for (const ifaddrs* each = all; each; each = each->ifa_next) {
        const bool isInUse = (each->ifa_flags & (IFF_RUNNING | IFF_LOOPBACK)) == IFF_RUNNING;
        if (isInUse && each->ifa_addr && each->ifa_addr->sa_family == AF_INET) {
            found = *reinterpret_cast<const sockaddr_in*>(each->ifa_addr);
            break;
        }
    }
    freeifaddrs(all);
    return found;
}

// The one with which this machine goes to the internet, if it can. Nothing is sent for that.
duk_ret_t myIpAddress(duk_context* script) {
    sockaddr_in address{AF_INET, htons(80), {inet_addr("198.51.100.1")}, {}};
    auto* generic = reinterpret_cast<sockaddr*>(&address);
    socklen_t size = sizeof address;
    const int probe = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    if (connect(probe, generic, size) != 0 || getsockname(probe, generic, &size) != 0)
        address = anyAddress();
    close(probe);
    return pushAddress(script, generic);
}

std::string readAll(int file) {
    struct stat status;
    if (fstat(file, &status) != 0)
        return {};
    std::string text(status.st_size, '\0');
    const ssize_t size = read(file, text.data(), text.size());
    return size == ssize_t(text.size()) ? text : std::string();
}

bool evaluate(const std::string& source, const char* url, const char* host, std::string& answer) {
    duk_context* script =
        duk_create_heap(allocate, resize, release, nullptr, [](void*, const char*) { _exit(1); });
    if (!script)
        return false;
    duk_push_c_function(script, dnsResolve, 1);
    duk_put_global_string(script, "dnsResolve");
    duk_push_c_function(script, myIpAddress, 0);
    duk_put_global_string(script, "myIpAddress");
    // After 'use strict' nobody but eval() would know the functions of what that runs.
    if (duk_peval_lstring_noresult(script, pacFunctions.data(), pacFunctions.size()) != 0 ||
        duk_pcompile_lstring(script, 0, source.data(), source.size()) != 0)
        return false;
    duk_push_global_object(script);  // as "this", which strict code would lack
    if (duk_pcall_method(script, 0) != 0 || !duk_get_global_string(script, "FindProxyForURL"))
        return false;
    duk_push_global_object(script);
    duk_push_string(script, url);
    duk_push_string(script, host);
    if (duk_pcall_method(script, 2) != 0)
        return false;
    if (duk_is_null_or_undefined(script, -1))
        return true;  // the same as ""
    const char* text = duk_get_string(script, -1);
    if (text)
        answer = text;
    return text;
}

}  // namespace

int main(int count, char** arguments) {
    if (count != 4)
        return 1;
    const int file = open(arguments[1], O_RDWR | O_CLOEXEC | O_NOFOLLOW);
    if (file < 0 || !dropRights() || !setLimits())
        return 1;
    // systemd's resolver would take minutes for a name that nobody knows, whatever it is told.
    __nss_configure_lookup("hosts", "files dns");
    std::string answer;
    const bool done = evaluate(readAll(file), arguments[2], arguments[3], answer) &&
                      answer.size() <= longestAnswer && ftruncate(file, 0) == 0 &&
                      pwrite(file, answer.data(), answer.size(), 0) == ssize_t(answer.size());
    _exit(done ? 0 : 1);  // the system cleans up faster
}
