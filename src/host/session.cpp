#include "host/session.h"

#include <fcntl.h>
#include <systemd/sd-bus.h>
#include <systemd/sd-login.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <functional>
#include <iterator>
#include <memory>
#include <nlohmann/json.hpp>
#include <ranges>
#include <sstream>
#include <string_view>
#include <type_traits>
#include <utility>

#include "host/descriptor.h"
#include "host/machine.h"
#include "host/process.h"
#include "host/root.h"
#include "host/x_display.h"
#include "text/strings.h"

using namespace std::chrono_literals;

namespace host {

namespace {

using Variables = std::map<std::string, std::string>;

constexpr uint32_t noSession = 0xFFFFFFFF;
constexpr auto atConsole = "Console";
constexpr auto consoleSeat = "seat0";
constexpr uint32_t unaudited = 0x40000000;  // marks the ids that the login manager writes as "c7"

std::optional<uint32_t> idFromText(std::string_view text) {
    if (!text.starts_with('c'))
        return wholeNumber<uint32_t>(text);
    const auto id = wholeNumber<uint32_t>(text.substr(1));
    return id ? std::optional(*id | unaudited) : std::nullopt;
}

std::string idToText(uint32_t id) {
    return id & unaudited ? "c" + std::to_string(id & ~unaudited) : std::to_string(id);
}

// A session as machine.json pretends it.
struct SessionFact : Session {
    bool idle, locked;
    Variables environment;
};

void from_json(const nlohmann::json& json, SessionFact& session) {
    json.at("id").get_to(session.id);
    if (json.contains("user")) {
        // Who has no account here is this process's user by another name.
        User user = userNamed(json["user"]).value_or(processUser());
        user.name = json["user"];
        (json.value("greeter", false) ? session.greeter : session.user) = user;
    }
    session.remote = json.value("remote", false);
    session.idle = json.value("idle", false);
    session.locked = json.value("locked", false);
    session.environment = json.value("environment", Variables());
}

std::optional<std::vector<SessionFact>> pretendedSessions() {
    auto sessions = fact<std::vector<SessionFact>>("sessions");
    // On a system that is pretended, nobody of the real one is logged on.
    if (!sessions && systemPath("/") != "/")
        sessions.emplace();
    return sessions;
}

struct Free {
    void operator()(void* memory) const { std::free(memory); }
};
using Text = std::unique_ptr<char, Free>;

// A text that the login manager has; empty when it has none.
template <class Key>
std::string ask(int (*get)(Key, char**), std::type_identity_t<Key> key) {
    char* text = nullptr;
    const Text owner(get(key, &text) < 0 ? nullptr : text);
    return owner ? owner.get() : "";
}

// Also one without a desktop.
std::optional<Session> loginNamed(const char* name) {
    const auto id = idFromText(name);
    uid_t uid;
    if (!id || sd_session_get_uid(name, &uid) < 0)
        return {};
    Session session{*id, "", {}};
    (ask(sd_session_get_class, name) == "greeter" ? session.greeter : session.user) = userOf(uid);
    session.remote = sd_session_is_remote(name) > 0;
    return session;
}

std::optional<Session> realSession(const char* name) {
    const std::string type = ask(sd_session_get_type, name);
    const bool hasDesktop =
        (type == "x11" || type == "wayland") && ask(sd_session_get_state, name) != "closing";
    return hasDesktop ? loginNamed(name) : std::nullopt;
}

// Takes the names from the login manager's library.
void addRealSessions(std::vector<Session>& all, int count, char** names) {
    for (int i = 0; i < count; ++i) {
        if (auto session = realSession(names[i]))
            all.push_back(*std::move(session));
        free(names[i]);
    }
    free(names);
}

std::vector<Session> allSessions() {
    std::vector<Session> all = {{0, "Services", {}}};
    if (const auto pretended = pretendedSessions()) {
        all.insert(all.end(), pretended->begin(), pretended->end());
    } else {
        char** names = nullptr;
        const int count = sd_get_sessions(&names);
        addRealSessions(all, count, names);
    }
    const uint32_t console = consoleSession();
    for (Session& session : all) {
        if (session.id == console)
            session.station = atConsole;
    }
    return all;
}

// What the login manager's files don't tell, only its bus.
bool readHint(uint32_t session, const char* name) {
    sd_bus* opened = nullptr;
    char* path = nullptr;
    int value = 0;
    if (sd_bus_open_system(&opened) < 0)
        return false;
    const std::unique_ptr<sd_bus, decltype(&sd_bus_unref)> bus(opened, sd_bus_close_unref);
    sd_bus_set_method_call_timeout(opened, 2'000'000);
    if (sd_bus_path_encode("/org/freedesktop/login1/session", idToText(session).c_str(), &path) < 0)
        return false;
    const Text owner(path);
    return sd_bus_get_property_trivial(opened, "org.freedesktop.login1", path,
                                       "org.freedesktop.login1.Session", name, nullptr, 'b',
                                       &value) >= 0 &&
           value;
}

bool hint(uint32_t session, bool SessionFact::* pretended, const char* name) {
    const auto all = pretendedSessions();
    if (!all)
        return readHint(session, name);
    return std::ranges::any_of(
        *all, [&](const SessionFact& other) { return other.id == session && other.*pretended; });
}

// What programs know of their desktops. Those that know nothing are left out.
//
// Such a program can keep whoever reads its variables waiting for ever, or have gigabytes of them.
// So they are read by a program that can be killed, and only the short ones.
std::map<pid_t, Variables> variablesOf(const std::vector<pid_t>& known) {
    std::vector<std::string> question = splitAny(
        "timeout -s KILL 2 prlimit --as=100000000 env LC_ALL=C "
        "grep -zZaHsE -m11 --line-buffered",
        " ");
    question.push_back(
        "^(DISPLAY|WAYLAND_DISPLAY|XAUTHORITY|XDG_RUNTIME_DIR|DBUS_SESSION_BUS_ADDRESS|"
        "XDG_SESSION_ID|XDG_CURRENT_DESKTOP|XDG_CONFIG_DIRS|KDE_FULL_SESSION|KDE_SESSION_VERSION|"
        "SESSION_MANAGER)"
        "=.{0,250}$");
    const std::string folder = "/proc/";
    for (const pid_t process : known)
        question.push_back(folder + std::to_string(process) + "/environ");
    const auto answer = run(question);

    std::map<pid_t, Variables> programs;
    std::istringstream found(answer ? answer->text : "");
    for (std::string file, line; std::getline(found, file, '\0') && getline(found, line, '\0');) {
        const size_t equals = line.find('=');
        programs[stringToInt(file.substr(folder.size()))][line.substr(0, equals)] =
            line.substr(equals + 1);
    }
    return programs;
}

// The same for a user's programs. Root believes only those that he has started himself.
std::map<pid_t, Variables> desktopsOf(uid_t user) {
    std::vector<pid_t> his = processesOf(user);
    if (user != 0)
        return variablesOf(his);
    std::erase_if(his, std::not_fn(isStartedByRoot));
    auto programs = variablesOf(his);
    // While they were read, one may have ended and left its number to somebody else's.
    std::erase_if(programs, [](const auto& program) { return !isStartedByRoot(program.first); });
    return programs;
}

std::string withoutScreen(std::string_view display) {
    return std::string(display.substr(0, display.find('.', display.rfind(':'))));
}

std::string displayIn(const Variables& known) {
    const auto found = known.find("DISPLAY");
    return found == known.end() ? "" : withoutScreen(found->second);
}

// Who serves a display. Nobody when one of them is neither the user's nor root's: an X server can
// make the programs that it shows run others.
std::vector<ucred> serversFor(uid_t user, const std::string& display) {
    const auto servers = serversOf(display);
    const auto isForeign = [=](const ucred& server) { return server.uid && server.uid != user; };
    return servers && std::ranges::none_of(*servers, isForeign) ? *servers : std::vector<ucred>();
}

// What the session's programs with a display know of it, the first before the others: that is the
// one which starts the desktop, and what it finds out itself only its children show. A desktop may
// run outside of the session proper and then names none, so such programs are second choice.
//
// On a started desktop these are what has started it, and may know another bus than its programs,
// which name its session manager.
Variables desktopOf(const Session& session, std::map<pid_t, Variables> programs) {
    const bool isStarted = !session.display.empty();
    const bool isRoots = session.user && session.user->uid == 0;
    // What root may be shown on. Each is asked once, as Xwayland takes but two questions at a time.
    std::map<std::string, bool> isSafe;
    Variables own, others;
    for (Variables& program : programs | std::views::values) {
        if (!program.contains("DISPLAY") && !program.contains("WAYLAND_DISPLAY"))
            continue;
        if (isRoots && program.contains("DISPLAY")) {
            const auto [display, isNew] = isSafe.try_emplace(displayIn(program));
            if (isNew)
                display->second = !serversFor(0, display->first).empty();
            if (!display->second)
                continue;
        }
        const auto named = program.extract("XDG_SESSION_ID");
        if (isStarted ? displayIn(program) != session.display
                      : named && named.mapped() != idToText(session.id))
            continue;
        const bool isOwn = isStarted ? program.contains("SESSION_MANAGER") : bool(named);
        Variables& known = isOwn ? own : others;
        // On Wayland the first to know is the server for X, which has no display itself.
        if (displayIn(known).empty() || displayIn(known) == displayIn(program))
            known.merge(program);
    }
    if (own.empty() || isStarted)
        own.merge(others);
    return own;
}

// Whether programs that know this belong to a desktop. On other displays tests draw, and X programs
// on Wayland.
bool isXDesktop(const Variables& known) {
    return (known.contains("SESSION_MANAGER") || known.contains("XDG_CURRENT_DESKTOP")) &&
           !known.contains("WAYLAND_DISPLAY");
}

std::vector<Session> startedDesktopsOf(uid_t user, const std::vector<Session>& sessions) {
    const std::map<pid_t, Variables> programs = desktopsOf(user);
    std::map<std::string, Variables> displays;
    for (Variables program : programs | std::views::values)
        displays[displayIn(program)].merge(program);
    for (const Session& session : sessions) {
        if (session.user && session.user->uid == user)
            displays.erase(displayIn(desktopOf(session, programs)));
    }
    std::vector<Session> started;
    for (const auto& [display, known] : displays | std::views::take(10)) {  // of maybe thousands
        // Only now, as asking GNOME for its X display starts that.
        const auto servers = isXDesktop(known) ? serversFor(user, display) : std::vector<ucred>();
        auto login = servers.empty()
                         ? std::nullopt
                         : loginNamed(ask(sd_pid_get_session, servers.front().pid).c_str());
        if (login && login->user && login->user->uid == user) {
            login->display = display;
            started.push_back(*std::move(login));
        }
    }
    return started;
}

}  // namespace

Result<std::vector<Session>> sessions() {
    if (const auto forced = forcedFailure("session.list"))
        return Failure{*forced};
    return allSessions();
}

std::vector<Session> startedDesktops() {
    if (pretendedSessions())
        return {};
    uid_t* users = nullptr;
    const int count = sd_get_uids(&users);
    const std::unique_ptr<uid_t, Free> owner(users);
    const std::vector<Session> all = allSessions();
    std::vector<Session> started;
    for (int i = 0; i < count; ++i)
        std::ranges::move(startedDesktopsOf(users[i], all), std::back_inserter(started));
    return started;
}

std::optional<Session> console() {
    std::optional<Session> session;
    char* name = nullptr;
    if (const auto pretended = pretendedSessions()) {
        const auto id = fact<uint32_t>("consoleSession");
        for (const SessionFact& other : *pretended) {
            if (other.id == id)
                session = other;
        }
    } else if (sd_seat_get_active(consoleSeat, &name, nullptr) >= 0) {
        const Text owner(name);
        session = realSession(name);
    }
    if (session)
        session->station = atConsole;
    return session;
}

uint32_t consoleSession() {
    if (const auto pretended = fact<uint32_t>("consoleSession"))
        return *pretended;
    const auto session = console();
    return session ? session->id : noSession;
}

bool isConsoleStarting() {
    constexpr auto displayManager = "/etc/systemd/system/display-manager.service";
    return uptime() < 2min && access(systemPath(displayManager).c_str(), F_OK) == 0;
}

std::string ownDesktop() {
    // On Wayland some programs know of an X display, and others don't.
    const bool isWayland = !fromEnvironment("WAYLAND_DISPLAY").empty();
    const std::string display = isWayland ? "" : fromEnvironment("DISPLAY");
    return display.empty() ? std::to_string(ownSession()) : withoutScreen(display);
}

uint32_t ownSession() {
    if (const auto id = idFromText(fromEnvironment("XDG_SESSION_ID")))
        return *id;
    // GNOME takes the variable from all that it starts, and leaves the start to the user's service
    // manager, which is in no session. Root's services don't belong to one when he logs on.
    static const auto known = [] {
        std::string name = ask(sd_pid_get_session, 0);
        if (name.empty() && geteuid() != 0)
            name = ask(sd_uid_get_display, geteuid());
        return idFromText(name);
    }();
    if (known)
        return *known;
    uint32_t audited = noSession;
    std::ifstream("/proc/self/sessionid") >> audited;
    return audited != noSession ? audited : geteuid();
}

Result<Session> consoleUser() {
    if (const auto forced = forcedFailure("session.user"))
        return Failure{*forced};
    if (auto session = console(); session && session->user)
        return *std::move(session);
    return Failure{Error::NobodyLoggedOn};
}

std::optional<Session> presentUser() {
    auto present = console();
    if (present && present->user)
        return present;
    // Not of all there are: a terminal server has hundreds.
    std::vector<Session> hidden;
    if (const auto pretended = pretendedSessions()) {
        std::ranges::remove_copy_if(*pretended, std::back_inserter(hidden), &Session::remote);
    } else {
        char** names = nullptr;
        const int count = sd_seat_get_sessions(consoleSeat, &names, nullptr, nullptr);
        addRealSessions(hidden, count, names);
    }
    std::erase_if(hidden, [](const Session& session) { return !session.user; });
    const auto last = std::ranges::max_element(hidden, {}, &Session::id);
    return last == hidden.end() ? std::nullopt : std::optional(*last);
}

bool isIdle(uint32_t session) {
    return hint(session, &SessionFact::idle, "IdleHint");
}
bool isLocked(uint32_t session) {
    return hint(session, &SessionFact::locked, "LockedHint");
}

std::map<std::string, std::string> environmentOf(const Session& session) {
    Variables variables;
    if (const auto pretended = fact<std::vector<SessionFact>>("sessions")) {
        for (const SessionFact& other : *pretended) {
            if (other.id == session.id)
                variables = other.environment;
        }
    } else if (const auto& user = session.user ? session.user : session.greeter) {
        variables = desktopOf(session, desktopsOf(user->uid));
        variables.erase("SESSION_MANAGER");  // what we start is no part of what the user has open
    }
    if (session.user) {
        variables.emplace("HOME", session.user->home);
        variables.emplace("USER", session.user->name);
        variables.emplace("LOGNAME", session.user->name);
        variables.emplace("SHELL", session.user->shell);
    }
    variables.emplace("PATH", "/usr/local/bin:/usr/bin:/bin");
    variables.emplace("XDG_SESSION_ID", idToText(session.id));
    if (const char* root = getenv("HARLEN_HOST_ROOT"))
        variables.emplace("HARLEN_HOST_ROOT", root);
    return variables;
}

std::map<std::string, std::string> desktopVariablesOf(pid_t program) {
    return variablesOf({program})[program];
}

void joinSession(pid_t program, const Session& session) {
    // Named by the login manager, and no user can make or change one there.
    const std::string group = "/sys/fs/cgroup/user.slice/user-" +
                              std::to_string(session.user->uid) + ".slice/session-" +
                              idToText(session.id) + ".scope/cgroup.procs";
    if (const Descriptor file(open(systemPath(group).c_str(), O_WRONLY | O_CLOEXEC)); file)
        writeAll(file.get(), std::to_string(program));
}

}  // namespace host
