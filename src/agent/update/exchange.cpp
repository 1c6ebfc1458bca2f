#include "agent/update/exchange.h"

#include <map>
#include <stdexcept>

#include "agent/update/updater_client.h"
#include "agent/update/upgrade_logic.h"
#include "log/log.h"
#include "nls/text.h"
#include "platform/environment.h"
#include "runtime/clocks.h"
#include "socket/socket_watch.h"
#include "text/escaped_text.h"

using namespace std::chrono_literals;

namespace harlen {
namespace {

struct Offer {
    FennorVersion version;
    std::map<std::string, std::string> patches;  // revisions by platform
};

// Empty when there is no whole line.
std::string readLine(CTCPSocket& socket, size_t size) {
    std::string line(size, 0);
    int error = 0;
    const int length = socket.readLine(line.data(), int(size), error);
    line.resize(size_t(std::max(length, 0)));
    return line;
}

void write(CTCPSocket& socket, const std::string& text) {
    int error = 0;
    socket.writeString(text, error);  // when it fails, so does the next read
}

Offer readOffer(CTCPSocket& socket) {
    LOG(HARLEN_CLIENT, INFO) << "reading initial server response";
    const std::string line = readLine(socket, 4096);
    LOG(HARLEN_CLIENT, INFO) << "initial response read from server: " << line;
    if (line.empty())
        throw std::runtime_error("Error Communicating with server (2hc)");
    if (line.starts_with('@'))
        throw std::runtime_error("@" + unpack_ex_tr(line.substr(1)));

    const size_t end = line.find('|');
    if (end == line.npos)
        return {FennorVersion::fromString(line), {}};
    const std::string patches = line.substr(end + 1, line.find('|', end + 1) - end - 1);
    return {FennorVersion::fromString(line.substr(0, end)), escapedTextToMap(patches)};
}

}  // namespace

void performUpgradeProtocol(CTCPSocket& socket, HarlenClientLogicInterface& logic, bool reset) {
    const SocketWatch watch({300s});
    const Offer offer = readOffer(socket);

    CAutoUpdaterClient updater(logic.settings().db());
    if (reset)
        updater.clearAutoUpdateState();
    if (!FennorUpgradeLogic::shouldUpgrade(offer.version, updater.clientVersion(), offer.patches,
                                           CEnvironment::GetPlatformName())) {
        write(socket, "good\n");
        updater.clearAutoUpdateState();
        return;
    }
    if (clocks::wallSeconds() < updater.autoUpdateDelayTimestamp()) {
        LOG(AUTO_UPDATER, NOTICE) << "bailing -- not time to request update";
        write(socket, "leaving\n");
        throw std::runtime_error(
            TR("This software is out of date, and automatic upgrading is being attempted too "
               "often.  (1gws)"));
    }
    throw std::runtime_error("no way to fetch an installer");
}

}  // namespace harlen
