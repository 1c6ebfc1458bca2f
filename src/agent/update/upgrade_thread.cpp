#include "agent/update/upgrade_thread.h"

#include "agent/update/exchange.h"
#include "log/log.h"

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

bool HarlenClientUpgradeThread::isStale() const {
    return clocks::monotonicSeconds() - m_start > 7200;
}

void HarlenClientUpgradeThread::run() {
    m_events.eventUpgradeStatus.emit(Status::Running, "");
    const std::unique_ptr<CTCPSocket> socket = connect();
    if (!socket || AThread::current().isStopRequested()) {
        LOG(HARLEN_CLIENT, ERROR) << "Could not connect to appliance for upgrade";
        m_events.eventUpgradeStatus.emit(Status::Failed, "failed to connect to appliance");
        return;
    }
    try {
        performUpgradeProtocol(*socket, m_logic, m_reset);
        LOG(HARLEN_CLIENT, NOTICE) << "Upgrade protocol completed, upgrade thread ending.";
        m_events.eventUpgradeStatus.emit(Status::Completed, "");
    } catch (const std::exception& error) {
        LOG(HARLEN_CLIENT, ERROR) << "caught exception trying to upgrade [" << error.what() << "]";
        m_events.eventUpgradeStatus.emit(Status::Failed,
                                         std::string("exception during upgrade: ") + error.what());
    }
}

std::unique_ptr<CTCPSocket> HarlenClientUpgradeThread::connect() const {
    CFennorConnectionFactory& factory = m_logic.processInterface().connectionFactory();
    try {
        const std::string node = m_logic.settings().lastConnectedNode();
        if (node.empty()) {
            LOG(HARLEN_CLIENT, INFO) << "Connecting to appliance for upgrade.";
            return factory.connectApp(m_appChooserName, {});
        }
        LOG(HARLEN_CLIENT, INFO) << "Connecting to " << node << " for upgrade.";
        return factory.connectApp({node}, m_appChooserName, {});
    } catch (const std::exception& error) {
        LOG(HARLEN_CLIENT, ERROR) << "caught exception trying to create socket to appliance for "
                                     "upgrade ["
                                  << error.what() << "]";
        return nullptr;
    }
}

}  // namespace harlen
