#include "agent/update/upgrade_thread.h"

#include "agent/update/harlen_updater_client.h"
#include "agent/update/upgrade_protocol.h"
#include "log/log.h"
#include "socket/socket_watch.h"

using namespace std::chrono_literals;

namespace harlen {

using Status = HarlenClientUpgradeStatus;

HarlenClientUpgradeThread::HarlenClientUpgradeThread(HarlenClientLogicInterface& logic,
                                                     HarlenClientEvents& events,
                                                     const std::string& appChooserName, bool reset)
    : m_logic(logic),
      m_events(events),
      m_appChooserName(appChooserName),
      m_reset(reset),
      m_start(clocks::monotonicSeconds()) {
    m_thread.start("upgrade", [this] { run(); });
}

bool HarlenClientUpgradeThread::isInstalling() const {
    return m_isInstalling && clocks::monotonicSeconds() - m_start <= 7200;
}

void HarlenClientUpgradeThread::endIfCutOff() {
    const auto socket = m_isInstalling ? m_socket.lock() : nullptr;
    if (!socket || !socket->hasLostItsAddress())
        return;
    m_isCutOff = true;
    // One that has its installer doesn't need the connection, and goes on.
    if (m_thread.wait({1s}))
        CAutoUpdaterClient(m_logic.settings().db()).forgetAttempts();
}

void HarlenClientUpgradeThread::run() {
    m_events.eventUpgradeStatus.emit(Status::Running, "");
    // An active agent fails then, and is told again. A passive one would be so the next morning.
    if (m_logic.settings().connectionType() == HarlenClientConnectionType::Passive)
        interruptibleSleep(restOfStart());
    const std::shared_ptr<CTCPSocket> socket = connect();
    m_socket = socket;
    if (!socket || AThread::current().isStopRequested()) {
        LOG(HARLEN_CLIENT, ERROR) << "Could not connect to appliance for upgrade";
        finish(Status::Failed, "failed to connect to appliance");
        return;
    }
    try {
        upgradeOver(*socket);
        LOG(HARLEN_CLIENT, NOTICE) << "Upgrade protocol completed, upgrade thread ending.";
        finish(Status::Completed, "");
    } catch (const std::exception& error) {
        LOG(HARLEN_CLIENT, ERROR) << "caught exception trying to upgrade [" << error.what() << "]";
        finish(Status::Failed, std::string("exception during upgrade: ") + error.what());
    }
}

void HarlenClientUpgradeThread::upgradeOver(CTCPSocket& socket) {
    TRACE(HARLEN_CLIENT, DBG1,
          "harlen::HarlenClientUpgradeThread::performImmutableHandshakeProtocol");
    const SocketWatch watch({-1ms, &m_isCutOff});
    const WantedBuild wanted = readWantedBuild(socket);
    HarlenClientAutoUpdaterClient updater(m_logic);
    if (m_reset)
        updater.clearAutoUpdateState();
    performAutoUpdateProtocol(&updater, socket, wanted, m_isInstalling);
}

void HarlenClientUpgradeThread::finish(Status status, const std::string& reason) {
    m_isInstalling = false;  // before the appliance hears of it and goes on
    // One whose place another takes has nothing to tell.
    if (!AThread::current().isStopRequested())
        m_events.eventUpgradeStatus.emit(status, reason);
}

std::unique_ptr<CTCPSocket> HarlenClientUpgradeThread::connect() const {
    CFennorConnectionFactory& factory = m_logic.processInterface().connectionFactory();
    try {
        const std::string node = m_logic.settings().lastConnectedNode();
        LOG(HARLEN_CLIENT, INFO) << "Connecting to " << (node.empty() ? "appliance" : node)
                                 << " for upgrade.";
        return factory.connectApp(getLastHosts(node), m_appChooserName, {}).socket;
    } catch (const std::exception& error) {
        LOG(HARLEN_CLIENT, ERROR) << "caught exception trying to create socket to appliance for "
                                     "upgrade ["
                                  << error.what() << "]";
        return nullptr;
    }
}

}  // namespace harlen
