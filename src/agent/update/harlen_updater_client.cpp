#include "agent/update/harlen_updater_client.h"

#include "log/log.h"
#include "runtime/clocks.h"
#include "text/escaped_text.h"

namespace harlen {

HarlenClientAutoUpdaterClient::HarlenClientAutoUpdaterClient(HarlenClientLogicInterface& logic)
    : CAutoUpdaterClient(logic.settings().db()), m_logic(logic) {
    TRACE(HARLEN_CLIENT, DBG1,
          "harlen::HarlenClientAutoUpdaterClient::HarlenClientAutoUpdaterClient");
}

void HarlenClientAutoUpdaterClient::prepareToExecuteUpdateFile(const FennorVersion& version) {
    TRACE(HARLEN_CLIENT, DBG1, "harlen::HarlenClientAutoUpdaterClient::prepareToExecuteUpdateFile");
    HarlenClientProcessInterface& process = m_logic.processInterface();
    m_logic.settings().setConnectionType(HarlenClientConnectionType::Active);
    if (process.isDrone())
        return;
    m_logic.settings().setOnlineHeartbeat(clocks::wallSeconds() + 1800);
    process.aboutToUpgrade(version);
}

void HarlenClientAutoUpdaterClient::executeUpdateFile(const FennorVersion& version,
                                                      Installer& installer) {
    TRACE(HARLEN_CLIENT, DBG1, "harlen::HarlenClientAutoUpdaterClient::executeUpdateFile");
    prepareToExecuteUpdateFile(version);
    if (!m_logic.processInterface().isDrone()) {
        LOG(HARLEN_CLIENT, INFO) << "executing the auto-update file ourself (non-drone)";
        CAutoUpdaterClient::executeUpdateFile(version, installer);
        return;
    }
    LOG(HARLEN_CLIENT, INFO) << "telling drone manager to execute the auto-update file";
    HarlenClientSettings& agent = m_logic.settings();
    agent.setDmsCommand(2);
    agent.setDmsAutoUpdateVersion(version.toString());
    agent.setDmsAutoUpdateFilename(installer.file.path());
    agent.setDmsAutoUpdateParameters(escapedVectorToText(installer.arguments));
    agent.setDmsAutoUpdateExecuteBehavior(int(installer.behavior));
    installer.file.removeOnDestroy(false);
    m_logic.processInterface().updateHandedToDroneManager();
    terminateProcess();
}

void HarlenClientAutoUpdaterClient::terminateProcess() {
    TRACE(HARLEN_CLIENT, DBG1, "harlen::HarlenClientAutoUpdaterClient::terminateProcess");
    m_logic.processInterface().terminateForUpgrade();
}

}  // namespace harlen
