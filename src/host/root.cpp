#include "host/root.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <stdexcept>

#include "host/files.h"
#include "host/user.h"
#include "text/json.h"
#include "text/strings.h"

using namespace std::literals;

namespace host {

namespace {

constexpr auto machineWide = "/var/lib/harlen/";

bool isFolder(const std::string& path) {
    struct stat status;
    return stat(path.c_str(), &status) == 0 && S_ISDIR(status.st_mode);
}

// The folder, unless it is another user's or, for root, somebody else could change what lies in it.
// To whom a user opens his own is his affair.
std::string checked(std::string path, uid_t user) {
    struct stat status;
    if (stat(path.c_str(), &status) != 0)
        return path;  // whoever needs it will see that
    if (!S_ISDIR(status.st_mode))
        throwDamaged(path, "not a folder");
    if ((status.st_uid != 0 && status.st_uid != user) ||
        (user == 0 && status.st_mode & (S_IWGRP | S_IWOTH)))
        throwDamaged(path, "other users can change it");
    return path;
}

// The root that processes of this user have.
std::string rootOf(uid_t user) {
    if (const std::string named = fromEnvironment("HARLEN_HOST_ROOT"); !named.empty()) {
        if (named[0] != '/')
            throwDamaged(named, "HARLEN_HOST_ROOT must be an absolute path");
        return named.back() == '/' ? named : named + "/";
    }
    if (user == 0)
        return machineWide;
    return userOf(user).home + "/.local/state/harlen/";
}

// As a shell reads what stands between double quotes.
std::string withoutEscapes(std::string_view text) {
    constexpr std::string_view special = "\"\\$`";
    std::string plain;
    for (size_t i = 0; i < text.size(); ++i) {
        if (text[i] == '\\' && i + 1 < text.size() && special.find(text[i + 1]) != special.npos)
            ++i;
        plain += text[i];
    }
    return plain;
}

}  // namespace

std::string makeFolder(std::string path, mode_t mode) {
    int made = mkdir(path.c_str(), mode);
    if (made != 0 && errno == ENOENT) {
        makeFolder(path.substr(0, path.find_last_of('/', path.size() - 2) + 1), 0755);
        made = mkdir(path.c_str(), mode);
    }
    if (made == 0 && currentUid() == 0)
        chmod(path.c_str(), mode);
    return path;
}

std::string ownRoot() {
    return checked(makeFolder(rootOf(geteuid()), 0755), geteuid());
}

// The folder alone tells nothing: root makes it by running a program of a user's own agent.
std::string machineRoot() {
    const bool isInstalled = access((machineWide + "products.json"s).c_str(), F_OK) == 0;
    if (fromEnvironment("HARLEN_HOST_ROOT").empty() && isInstalled)
        return checked(machineWide, 0);
    return ownRoot();
}

std::string runFolder(const std::string& root) {
    if (!root.starts_with(machineWide) || !fromEnvironment("HARLEN_HOST_ROOT").empty())
        return root + "run/";
    return "/run/harlen/" + root.substr(std::string_view(machineWide).size());
}

std::string userRoot(uid_t uid) {
    const std::string root = uid == geteuid() ? ownRoot() : rootOf(uid);
    const std::string folder = root + "user/" + std::to_string(uid) + "/";
    return uid == currentUid() ? makeFolder(folder, 0700) : folder;
}

void giveUserRoot(const User& user) {
    if (geteuid() != 0 || user.uid == 0 || fromEnvironment("HARLEN_HOST_ROOT").empty())
        return;
    const ActingAs ourselves(processUser());
    const std::string folder = makeFolder(ownRoot() + "user/" + std::to_string(user.uid), 0700);
    // Whoever needs the folder sees it when this has failed.
    [[maybe_unused]] const int given = lchown(folder.c_str(), user.uid, user.gid);
}

void tidyUserRoot() {
    const std::string root = rootOf(currentUid());
    const std::string own = "user/" + std::to_string(currentUid()) + "/";
    for (const std::string& folder : {own + "run", own + "tmp", own + "data", own, "user"s, ""s})
        rmdir((root + folder).c_str());
}

std::string fromEnvironment(const char* name) {
    const char* value = getenv(name);
    return value ? value : "";
}

std::string systemPath(std::string_view path) {
    const std::string fixtures = machineRoot() + "system";
    return isFolder(fixtures) ? fixtures + std::string(path) : std::string(path);
}

nlohmann::json machineFacts() {
    const std::string path = machineRoot() + "machine.json";
    const auto text = readFile(path);
    if (!text && text.code() != Error::NotFound)
        throwDamaged(path, errorText(text.code()));
    auto facts = parseJson(text ? *text : "{}");
    if (!facts.is_object())
        throwDamaged(path, "not a JSON object");
    return facts;
}

void throwDamaged(std::string_view file, std::string_view reason) {
    throw std::runtime_error("damaged host root: " + std::string(file) + ": " +
                             std::string(reason));
}

uint32_t numberOf(const nlohmann::json& value) {
    if (value.is_number_integer())
        return value.get<uint32_t>();
    if (value.is_string()) {
        const std::string_view text = value.get_ref<const std::string&>();
        if (text.starts_with("0x"))
            if (const auto number = wholeNumber<uint32_t>(text.substr(2), 16))
                return *number;
    }
    throwDamaged("machine.json", value.dump() + " is not a number");
}

std::string variableIn(const std::string& file, std::string_view name) {
    for (const std::string& line : linesOf(file)) {
        std::string_view rest = line;
        if (!rest.starts_with(name) || !rest.substr(name.size()).starts_with('='))
            continue;
        rest.remove_prefix(name.size() + 1);
        if (rest.size() >= 2 && rest[0] == '\'' && rest.back() == '\'')
            return std::string(rest.substr(1, rest.size() - 2));
        return withoutEscapes(unquote(rest, '"', '\\'));
    }
    return {};
}

}  // namespace host
