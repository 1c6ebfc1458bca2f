#include "host/session.h"

#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <memory>
#include <mutex>
#include <nlohmann/json.hpp>
#include <sstream>
#include <string_view>
#include <utility>

#include "host/process.h"
#include "host/root.h"
#include "text/strings.h"

namespace host {

namespace fs = std::filesystem;

namespace {

using Variables = std::map<std::string, std::string>;

constexpr uint32_t noSession = 0xFFFFFFFF;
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

struct Sessions {
    std::vector<Session> all;
    uint32_t console = noSession;
    bool isComplete = true;  // the login manager has answered
};

// A session as machine.json pretends it.
struct SessionFact {
    Session session;
    Variables environment;
};

// Such a session may name anybody: who has no account here is this process's user by another name.
User userNamed(const std::string& name) {
    std::array<char, 16384> buffer;
    passwd entry;
    passwd* found = nullptr;
    getpwnam_r(name.c_str(), &entry, buffer.data(), buffer.size(), &found);
    User user = userOf(found ? found->pw_uid : geteuid());
    user.name = name;
    return user;
}

void from_json(const nlohmann::json& json, SessionFact& fact) {
    Session& session = fact.session;
    json.at("id").get_to(session.id);
    if (json.contains("user"))
        session.user = userNamed(json["user"]);
    session.idle = json.value("idle", false);
    session.locked = json.value("locked", false);
    session.greeter = json.value("greeter", false);
    session.remote = json.value("remote", false);
    fact.environment = json.value("environment", Variables());
}

// The login manager answers at once or not at all.
std::istringstream askLoginManager(std::vector<std::string> arguments, Sessions& sessions) {
    arguments.insert(arguments.begin(), {"timeout", "2", "loginctl"});
    const auto answer = run(arguments);
    sessions.isComplete &= answer && answer->exitCode == 0;
    return std::istringstream(answer ? answer->text : "");
}

// Lines of NAME=value up to an empty one.
Variables readVariables(std::istream& text) {
    Variables variables;
    for (std::string line; std::getline(text, line) && !line.empty();) {
        const size_t equals = line.find('=');
        if (equals != line.npos)
            variables[line.substr(0, equals)] = line.substr(equals + 1);
    }
    return variables;
}

void addRealSessions(Sessions& sessions) {
    std::vector<std::string> question = {"show-session"};
    std::istringstream list = askLoginManager({"list-sessions", "--no-legend"}, sessions);
    for (std::string line; std::getline(list, line);) {
        std::istringstream columns(line);
        columns >> question.emplace_back();
    }
    if (question.size() == 1)
        return;

    std::istringstream answer = askLoginManager(question, sessions);
    while (answer) {
        Variables facts = readVariables(answer);
        const auto id = idFromText(facts["Id"]);
        const bool hasDesktop = facts["Type"] == "x11" || facts["Type"] == "wayland";
        const auto uid = wholeNumber<uid_t>(facts["User"]);
        if (!id || !uid || !hasDesktop || facts["State"] == "closing")
            continue;
        Session session{*id, "", std::nullopt};
        session.idle = facts["IdleHint"] == "yes";
        session.locked = facts["LockedHint"] == "yes";
        session.greeter = facts["Class"] == "greeter";
        session.remote = facts["Remote"] == "yes";
        // The login screen runs under an account of its own, which is nobody's.
        if (!session.greeter)
            session.user = userOf(*uid);
        if (facts["Seat"] == "seat0" && facts["Active"] == "yes")
            sessions.console = session.id;
        sessions.all.push_back(std::move(session));
    }
}

Sessions look() {
    Sessions sessions;
    sessions.all.push_back({0, "Services", std::nullopt});
    if (auto pretended = fact<std::vector<SessionFact>>("sessions")) {
        for (SessionFact& other : *pretended)
            sessions.all.push_back(std::move(other.session));
    } else {
        addRealSessions(sessions);
    }
    sessions.console = fact<uint32_t>("consoleSession").value_or(sessions.console);
    for (Session& session : sessions.all) {
        if (session.id == sessions.console)
            session.station = "Console";
    }
    return sessions;
}

// Users' programs look every few seconds, and to ask the login manager takes two programs more. It
// writes in these folders whenever a session comes, goes, or gets a seat or loses it.
Sessions lastLook() {
    struct Look {
        std::shared_ptr<const nlohmann::json> facts;
        fs::file_time_type seats, sessions;
        bool operator==(const Look&) const = default;
    };
    static std::mutex& mutex = *new std::mutex;
    static Look& last = *new Look;
    static Sessions& known = *new Sessions;

    std::error_code noSeats, noSessions;
    const Look now = {machineFacts(),
                      fs::last_write_time(systemPath("/run/systemd/seats"), noSeats),
                      fs::last_write_time(systemPath("/run/systemd/sessions"), noSessions)};
    if (noSeats || noSessions)
        return look();
    const std::lock_guard lock(mutex);
    if (now != last || !known.isComplete) {
        known = look();
        last = now;
    }
    return known;
}

// What the user's programs know of his desktops, one after the other.
//
// Such a program can keep whoever reads its variables waiting for ever, or have gigabytes of them.
// So they are read by a program that can be killed, and only the short ones.
std::vector<Variables> desktopsOf(const User& user) {
    std::vector<std::string> question = splitAny(
        "timeout -s KILL 2 prlimit --as=100000000 env LC_ALL=C "
        "grep -zZaHsE -m6 --line-buffered",
        " ");
    question.push_back(
        "^(DISPLAY|WAYLAND_DISPLAY|XAUTHORITY|XDG_RUNTIME_DIR|DBUS_SESSION_BUS_ADDRESS|"
        "XDG_SESSION_ID)=.{0,250}$");
    for (const pid_t process : processes()) {
        const std::string folder = "/proc/" + std::to_string(process);
        struct stat status;
        if (stat(folder.c_str(), &status) == 0 && status.st_uid == user.uid)
            question.push_back(folder + "/environ");
    }
    const auto answer = run(question);

    std::vector<Variables> programs;
    std::istringstream found(answer ? answer->text : "");
    std::string last;
    for (std::string file, line; std::getline(found, file, '\0') && getline(found, line, '\0');) {
        if (std::exchange(last, file) != file)
            programs.emplace_back();
        const size_t equals = line.find('=');
        programs.back()[line.substr(0, equals)] = line.substr(equals + 1);
    }
    return programs;
}

// What the first of the session's programs with a display knows of it. A desktop may run outside
// of the session proper and then names none, so such a program of the user is second choice.
Variables desktopOf(const Session& session) {
    Variables best;
    for (Variables& program : desktopsOf(*session.user)) {
        if (!program.contains("DISPLAY") && !program.contains("WAYLAND_DISPLAY"))
            continue;
        const auto named = program.extract("XDG_SESSION_ID");
        if (named && named.mapped() == idToText(session.id))
            return program;
        if (!named && best.empty())
            best = std::move(program);
    }
    return best;
}

}  // namespace

Result<std::vector<Session>> sessions() {
    if (const auto forced = forcedFailure("session.list"))
        return Failure{*forced};
    return look().all;
}

uint32_t consoleSession() {
    return lastLook().console;
}

uint32_t ownSession() {
    const char* named = getenv("XDG_SESSION_ID");
    if (const auto id = idFromText(named ? named : ""))
        return *id;
    // GNOME takes the variable from all that it starts, and leaves the start to the user's service
    // manager, whose own session is another. A user who never logged on, as a service, has none.
    static const auto known = [] {
        Sessions ignored;
        std::string id;
        if (access(systemPath("/run/systemd/users/" + std::to_string(geteuid())).c_str(), F_OK) ==
            0)
            askLoginManager({"show-session", "auto", "--property=Id", "--value"}, ignored) >> id;
        return idFromText(id);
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
    for (const Session& session : lastLook().all) {
        if (session.station == "Console" && session.user)
            return session;
    }
    return Failure{Error::NobodyLoggedOn};
}

std::map<std::string, std::string> environmentOf(const Session& session) {
    Variables variables;
    if (const auto pretended = fact<std::vector<SessionFact>>("sessions")) {
        for (const SessionFact& other : *pretended) {
            if (other.session.id == session.id)
                variables = other.environment;
        }
    } else if (session.user) {
        variables = desktopOf(session);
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

}  // namespace host
