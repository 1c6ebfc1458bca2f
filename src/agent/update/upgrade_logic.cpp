#include "agent/update/upgrade_logic.h"

#include "log/log.h"
#include "text/escaped_text.h"

bool FennorUpgradeLogic::shouldUpgrade(const FennorVersion& serverVersion,
                                       const FennorVersion& clientVersion,
                                       const std::map<std::string, std::string>& patches,
                                       const std::string& platformId) {
    TRACE(AUTO_UPDATER, DBG1, "FennorUpgradeLogic::shouldUpgrade");
    if (platformId.empty())
        LOG(AUTO_UPDATER, WARNING) << "No platform id passed for patch consideration";
    const auto patch = patches.find(platformId);
    const bool isPatched = patch != patches.end();

    if (clientVersion != serverVersion) {
        LOG(AUTO_UPDATER, NOTICE) << "Build versions did not match [" << clientVersion.toString()
                                  << "]!=[" << serverVersion.toString() << "]";
        if (!isPatched)
            LOG(AUTO_UPDATER, INFO)
                << "No patches given for this platform [" << mapToEscapedText(patches) << "]";
    }
    if (!isPatched)
        return clientVersion != serverVersion;

    if (patch->second == clientVersion.revision) {
        LOG(AUTO_UPDATER, INFO) << "Patch for our platform [" << platformId
                                << "] matches our version, so no upgrade necessary ["
                                << mapToEscapedText(patches) << "], so no upgrade.";
        return false;
    }
    LOG(AUTO_UPDATER, NOTICE) << "Our revision [" << clientVersion.revision
                              << "] for our platform [" << platformId
                              << "] does not match any in set [" << mapToEscapedText(patches)
                              << "], asking for upgrade.";
    return true;
}
