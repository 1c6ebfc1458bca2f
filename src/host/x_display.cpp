#include "host/x_display.h"

#include <sys/un.h>

#include <cerrno>
#include <cstddef>
#include <functional>
#include <map>
#include <mutex>
#include <ranges>
#include <string_view>

#include "host/aside.h"
#include "host/descriptor.h"
#include "host/files.h"
#include "text/strings.h"

using namespace std::chrono_literals;

namespace host {

namespace {

using Variables = std::map<std::string, std::string>;

// How many bytes the first entry of such a file has: the kind of an address, and four texts behind
// their lengths. 0: there is none.
size_t entrySize(std::string_view cookies) {
    size_t size = 2;
    for (int text = 0; text < 4; ++text) {
        if (size + 2 > cookies.size())
            return 0;
        size += 2 + (uint8_t(cookies[size]) << 8 | uint8_t(cookies[size + 1]));
    }
    return size > cookies.size() ? 0 : size;
}

// The entries name the machine as it was called when the user logged on. So each stands there once
// more, for any name. The first that fits counts, and a file has the newest last.
std::string withAnyHost(std::string_view cookies) {
    std::vector<std::string_view> entries;
    while (const size_t size = entrySize(cookies)) {
        entries.push_back(cookies.substr(0, size));
        cookies.remove_prefix(size);
    }
    std::string all;
    for (const std::string_view entry : entries)
        all.append(entry);
    for (const std::string_view entry : entries | std::views::reverse)
        all.append("\xFF\xFF").append(entry.substr(2));
    return all;
}

Result<XDisplay> find(Variables known, const User& user) {
    const std::string name = known["DISPLAY"];
    const auto servers = serversOf(name);
    if (!servers)
        return Failure{servers.code()};
    // Whoever connects to the display reaches a server that this user or root has started.
    for (const ucred& server : *servers) {
        if (user.uid != 0 && server.uid != 0 && server.uid != user.uid)
            return Failure{Error::NotAllowed};
    }
    std::string cookies = known["XAUTHORITY"];
    if (cookies.empty())
        cookies = user.home + "/.Xauthority";
    const ActingAs him(user);
    const auto content = readFile(cookies, 0, 1 << 20);
    return XDisplay{name, content ? withAnyHost(*content) : ""};
}

std::timed_mutex& lookingFor(const User& user) {
    static std::mutex& mutex = *new std::mutex;
    static auto& all = *new std::map<uid_t, std::timed_mutex>;
    const std::lock_guard lock(mutex);
    return all[user.uid];
}

// The user's home may lie on a server that has died. Then one thread waits for it, and no more.
Result<XDisplay> findInTime(const std::function<Variables()>& variables, const User& user) {
    auto look = callAside([=]() -> Result<XDisplay> {
        const auto lock = lockWithin(lookingFor(user), Wait{2s});
        return lock ? find(variables(), user) : Failure{Error::TimedOut};
    });
    return answerOf(look, Wait{5s}).value_or(Failure{Error::TimedOut});
}

}  // namespace

Result<std::vector<ucred>> serversOf(const std::string& display) {
    const bool isHere =
        display.starts_with(':') && display.find_first_not_of("0123456789.", 1) == display.npos;
    // Programs read a number: for them ":01" is ":1".
    const auto number =
        isHere ? wholeNumber<int>(display.substr(1, display.find('.') - 1)) : std::nullopt;
    if (!number)
        return Failure{Error::NotFound};
    const std::string path = "/tmp/.X11-unix/X" + std::to_string(*number);
    std::vector<ucred> servers;
    for (const std::string& name : {std::string(1, '\0') + path, path}) {
        sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
        name.copy(address.sun_path, sizeof address.sun_path - 1);
        const auto size = socklen_t(offsetof(sockaddr_un, sun_path) + name.size());
        const Descriptor socket(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
        if (connect(socket.get(), reinterpret_cast<const sockaddr*>(&address), size) != 0) {
            if (errno == ENOENT || errno == ECONNREFUSED)
                continue;
            return Failure{fromErrno(errno)};
        }
        socklen_t length = sizeof(ucred);
        getsockopt(socket.get(), SOL_SOCKET, SO_PEERCRED, &servers.emplace_back(), &length);
    }
    if (servers.empty())
        return Failure{Error::NotFound};
    return servers;
}

Result<XDisplay> displayOf(const Session& session) {
    const auto& user = session.user ? session.user : session.greeter;
    if (!user)
        return Failure{Error::NotFound};
    return findInTime([session] { return environmentOf(session); }, *user);
}

Result<XDisplay> displayOf(pid_t program, const User& user) {
    return findInTime([program] { return desktopVariablesOf(program); }, user);
}

}  // namespace host
