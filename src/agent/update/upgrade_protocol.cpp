#include "agent/update/upgrade_protocol.h"

#include <stdexcept>

#include "agent/update/download.h"
#include "agent/update/installation.h"
#include "agent/update/run_copy.h"
#include "agent/update/updater_client.h"
#include "agent/update/upgrade_logic.h"
#include "crypto/hash.h"
#include "log/log.h"
#include "nls/text.h"
#include "platform/environment.h"
#include "runtime/clocks.h"
#include "runtime/thread.h"
#include "socket/socket_watch.h"
#include "text/escaped_text.h"
#include "text/json.h"
#include "text/strings.h"
#include "text/utf.h"

using namespace std::chrono_literals;
using nlohmann::json;

namespace {

constexpr auto cachedInstaller = "autoupdate_cached_installer";

// An installer for it.
struct Offer {
    std::string name;
    int64_t size = 0;  // 0: unknown
    std::vector<std::string> arguments;
    int64_t behavior = 0;  // an ExecuteBehavior, or 0 for the usual one
};

class AutoUpdate {
public:
    AutoUpdate(CAutoUpdaterClient& updater, CTCPSocket& socket, const WantedBuild& wanted)
        : m_updater(updater),
          m_settings(updater.settings()),
          m_socket(socket),
          m_host(socket.getTargetHost()),
          m_wanted(wanted) {}

    void run(std::atomic<bool>& isInstalling);

private:
    bool isOwnBuildWanted() const;
    void checkLimits();
    void forgetWhatOlderBuildsCannotRead();
    Offer request();
    Offer requestInOldForm();
    CPath fetch(int64_t size);
    CPath download(int64_t size);

    [[noreturn]] void askForManualUpdate(const std::string& message) const {
        throw CAutoUpdaterClient::ManualUpdateException(m_host, message);
    }
    // The code tells support where it was.
    [[noreturn]] void failToCommunicate(const std::string& code) const {
        askForManualUpdate(TR("Error communicating with server while updating software.  Please "
                              "upgrade your software by downloading it from the website.") +
                           "  (" + code + ")");
    }

    CAutoUpdaterClient& m_updater;
    AConfigDB& m_settings;
    CTCPSocket& m_socket;
    const std::string m_host;
    const WantedBuild& m_wanted;
};

// Empty when the connection ends before the line does.
std::string readLine(CTCPSocket& socket, int size = 65536) {
    const SocketWatch watch({300s});
    std::string line(size_t(size), 0);
    int error = 0;
    const int length = socket.readLine(line.data(), size, error);
    line.resize(length > 0 && error <= 0 ? size_t(length) : 0);
    return line;
}

void write(CTCPSocket& socket, const std::string& text) {
    const SocketWatch watch({300s});
    int error = 0;
    socket.writeString(text, error);  // if it fails, so does the next read
}

// It has to mean a file in the folder where we put it.
void checkName(const std::string& name) {
    if (name.find_first_of("/\\:") != name.npos || name == "." || name == ".." ||
        name != removeNonPrintable(name))
        throw std::runtime_error("bad upgrade filename provided");
}

void checkSize(int64_t size, int64_t smallest) {
    if (size < smallest || size > largestInstaller)
        throw std::runtime_error("bad filesize");
}

ExecuteBehavior behaviorOf(const Offer& offer) {
    if (offer.behavior != 0)
        return ExecuteBehavior(offer.behavior);
    const bool isPackage = toLower(CPath(offer.name).getExtension()) == "msi";
    return isPackage ? ExecuteBehavior::Wait : ExecuteBehavior::EndAgent;
}

void letMachineStart() {
    const std::chrono::seconds rest = restOfStart();
    if (rest == 0s)
        return;
    interruptibleSleep(rest);
    throw std::runtime_error("upgrade attempted too soon after boot");
}

void AutoUpdate::run(std::atomic<bool>& isInstalling) {
    TRACE(AUTO_UPDATER, DBG1, "CAutoUpdaterClient::prvPerformAutoUpdateProtocol");
    if (isOwnBuildWanted()) {
        write(m_socket, "good\n");
        m_updater.clearAutoUpdateState();
        return;
    }
    checkLimits();
    // Counted before anything can fail, or a build that breaks the agent would be fetched for ever.
    m_updater.beginAttempt();
    letMachineStart();
    isInstalling = true;
    forgetWhatOlderBuildsCannotRead();

    LOG(AUTO_UPDATER, INFO) << "requesting update";
    const Offer offer = m_wanted.version.version < "25.1" ? requestInOldForm() : request();
    const CPath copy = makeRunCopy(fetch(offer.size), offer.name, m_settings);
    Installer installer{CFile(copy), offer.arguments, behaviorOf(offer)};
    if (!runInstaller(m_updater, m_wanted.version, installer))
        askForManualUpdate(
            TR("Software update from server did not execute.  Please upgrade your "
               "software by downloading it from the website.  (2gws)"));
}

bool AutoUpdate::isOwnBuildWanted() const {
    TRACE(AUTO_UPDATER, DBG1, "CAutoUpdaterClient::clientVersionMatchesServerVersion");
    return !FennorUpgradeLogic::shouldUpgrade(m_wanted.version, m_updater.clientVersion(),
                                              m_wanted.patches, CEnvironment::GetPlatformName());
}

void AutoUpdate::forgetWhatOlderBuildsCannotRead() {
    const FennorVersion own = m_updater.clientVersion();
    if (m_wanted.version <= own && m_wanted.version.version < "22.3" && own.version >= "22.3" &&
        IsOSType(0x44FFFFFF, CEnvironment::GetOSType()))
        m_settings.deleteValue("saved_creds");
}

// Throws unless the agent may ask for an installer now.
void AutoUpdate::checkLimits() {
    if (m_settings.getInt("autoupdate", 1) != 1) {
        LOG(AUTO_UPDATER, NOTICE) << "Not requesting update and bailing";
        write(m_socket, "leaving\n");
        throw std::runtime_error(
            TR("This software is out of date, and automatic upgrading is not enabled.  Please "
               "contact the administrator."));
    }
    if (clocks::wallSeconds() < m_updater.autoUpdateDelayTimestamp()) {
        LOG(AUTO_UPDATER, NOTICE) << "bailing -- not time to request update";
        write(m_socket, "leaving\n");
        throw std::runtime_error(
            TR("This software is out of date, and automatic upgrading is being attempted too "
               "often.  (1gws)"));
    }
}

Offer AutoUpdate::request() {
    json request = {{"update_token", m_updater.updateToken()},
                    {"platform", CEnvironment::GetPlatformName()}};
    if (const std::string path = m_settings.getValue(cachedInstaller); !path.empty()) {
        if (const std::string digest = crypto::hash::sha256OfFile(path); !digest.empty()) {
            const std::string hash = "sha256:" + digest;
            LOG(AUTO_UPDATER, DBG1) << "sending cached_hash: " << hash << " for " << path;
            request["cached_hash"] = hash;
        } else {
            LOG(AUTO_UPDATER, DBG1)
                << "cached installer not readable at " << path << ", proceeding without cache";
            m_settings.deleteValue(cachedInstaller);
        }
    }
    write(m_socket, "need update v2\n" + request.dump() + "\n");

    const std::string reply = readLine(m_socket);
    if (reply.empty())
        failToCommunicate("0.6gws");
    const json values = parseJsonOrThrow(reply);
    const auto number = [&](const char* name) {
        return values.at(name).get_ref<const json::number_integer_t&>();
    };
    const Offer offer{values.at("filename"), number("filesize"), values.at("args"),
                      number("execution_behavior")};
    checkName(offer.name);
    checkSize(offer.size, 0);
    return offer;
}

// Appliances before 25.1.
Offer AutoUpdate::requestInOldForm() {
    write(m_socket, "need update\n" + m_updater.updateToken() + "\n" +
                        CEnvironment::GetPlatformName() + "\n");
    Offer offer;
    offer.name = readLine(m_socket);
    if (offer.name.empty())
        failToCommunicate("0gws");
    LOG(AUTO_UPDATER, INFO) << "read filename: " << offer.name;
    checkName(offer.name);

    const std::string size = readLine(m_socket);
    if (size.empty())
        failToCommunicate("0.5gws");
    offer.size = stringToInt64(size);
    LOG(AUTO_UPDATER, INFO) << "read filesize: " << offer.size;
    checkSize(offer.size, 1);

    offer.arguments = splitAny(readLine(m_socket, 4096), " ");
    std::erase(offer.arguments, "");
    return offer;
}

CPath AutoUpdate::fetch(int64_t size) {
    const std::string status = readLine(m_socket);
    if (status == "data follows") {
        const CPath installer = download(size);
        m_settings.setValue(cachedInstaller, installer.path());
        LOG(AUTO_UPDATER, DBG1) << "cached installer saved at: " << installer.path();
        return installer;
    }
    if (status == "not modified") {
        const CPath installer = m_settings.getValue(cachedInstaller);
        if (installer.path().empty())
            throw std::runtime_error(
                "server sent 'not modified' when we have no cached file already");
        LOG(AUTO_UPDATER, INFO) << "server said not modified, using cached installer: "
                                << installer.path();
        if (!installer.exists())
            failToCommunicate("cache-miss-gws");
        return installer;
    }
    if (!status.empty()) {
        LOG(AUTO_UPDATER, ERROR) << "unexpected response from server when trying to update: "
                                 << status;
        failToCommunicate("2gws");
    }
    const bool hasToken = !m_updater.updateToken().empty();
    LOG(GWS, INFO) << (hasToken ? "update token was: ****" : "update token was blank");
    failToCommunicate(hasToken ? "1gws" : "1.1gws");
}

CPath AutoUpdate::download(int64_t size) {
    m_updater.softwareUpdateProgress(m_host, size, true);
    const auto tell = [&](int64_t bytes, int64_t expected) {
        size = expected;
        if (m_updater.softwareUpdateProgress(m_host, bytes, false))
            return;
        m_updater.softwareUpdateProgress(m_host, size, false);
        m_updater.forgetAttempts();
        throw std::runtime_error(TR("The software update was canceled."));
    };
    const CPath installer = downloadInstaller(m_socket, size, tell);
    m_updater.softwareUpdateProgress(m_host, size, false);
    return installer;
}

}  // namespace

std::chrono::seconds restOfStart() {
    constexpr int64_t enough = 600;
    const int64_t uptime = getUptimeSeconds();
    const bool isOver = !isRunningAsService() || uptime < 1 || uptime >= enough;
    return std::chrono::seconds(isOver ? 0 : enough - uptime);
}

WantedBuild readWantedBuild(CTCPSocket& socket) {
    LOG(HARLEN_CLIENT, INFO) << "reading initial server response";
    const std::string line = readLine(socket, 4096);
    LOG(HARLEN_CLIENT, INFO) << "initial response read from server: " << line;
    if (line.empty())
        throw std::runtime_error("Error Communicating with server (2hc)");
    if (line.starts_with('@'))
        throw std::runtime_error("@" + unpack_ex_tr(line.substr(1)));
    const std::vector<std::string> parts = splitAny(line, "|");
    return {FennorVersion::fromString(parts[0]),
            escapedTextToMap(parts.size() > 1 ? parts[1] : std::string())};
}

void performAutoUpdateProtocol(CAutoUpdaterClient* updater, CTCPSocket& socket,
                               const WantedBuild& wanted, std::atomic<bool>& isInstalling) {
    TRACE(AUTO_UPDATER, DBG1, "CAutoUpdaterClient::performAutoUpdateProtocol");
    if (updater) {
        AutoUpdate(*updater, socket, wanted).run(isInstalling);
        return;
    }
    LOG(AUTO_UPDATER, NOTICE) << "no auto-updater has been set";
    write(socket, "good\n");
}
