#include "agent/update/updater_client.h"

#include <unistd.h>

#include <algorithm>
#include <limits>

#include "log/config.h"
#include "log/log.h"
#include "runtime/clocks.h"
#include "service/service_win32.h"
#include "text/strings.h"

namespace {

constexpr int greatestFactor = 19;

constexpr int64_t delayAfter(int attempts) {
    return 60 * attempts * attempts;
}

}  // namespace

CAutoUpdaterClient::CAutoUpdaterClient(AConfigDB& settings) : m_settings(settings) {
    TRACE(AUTO_UPDATER, DBG1, "CAutoUpdaterClient::CAutoUpdaterClient");
}

FennorVersion CAutoUpdaterClient::clientVersion() const {
    return {m_settings.getValue("build_version"), m_settings.getValue("build_revision"),
            m_settings.getValue("build_date")};
}

std::string CAutoUpdaterClient::updateToken() const {
    return m_settings.getValue("update_token");
}

void CAutoUpdaterClient::setUpdateToken(const std::string& token) {
    m_settings.setValue("update_token", token);
}

int64_t CAutoUpdaterClient::autoUpdateDelayTimestamp() const {
    const int64_t end = stringToInt64(m_settings.getValue("autoupdate_delay_timestamp"));
    // One further ahead comes from a clock that was wrong.
    return end <= clocks::wallSeconds() + delayAfter(greatestFactor) ? end : 0;
}

void CAutoUpdaterClient::beginAttempt() {
    const int attempts = std::clamp(m_settings.getInt("autoupdate_attempt_count"), 0, 999) + 1;
    bool isStored = m_settings.setInt("autoupdate_attempt_count", attempts);
    LOG(AUTO_UPDATER, DBG2) << "storing autoupdate_attempt_count to " << attempts;

    const int64_t now = clocks::wallSeconds();
    const int factor = std::min(attempts, greatestFactor);
    const int64_t next = now + delayAfter(factor);
    isStored &= m_settings.setValue("autoupdate_delay_timestamp", std::to_string(next));
    LOG(GWS, DBG2) << "autoupdate_delay_timestamp: " << next << " = " << now << " + (60 * "
                   << factor << "^2)";
    if (!isStored)
        throw std::runtime_error("can't store that an update is attempted");
}

void CAutoUpdaterClient::forgetAttempts() {
    m_settings.setValue("autoupdate_attempt_count", "");
    m_settings.setValue("autoupdate_delay_timestamp", "");
}

void CAutoUpdaterClient::clearAutoUpdateState() {
    forgetAttempts();
    for (const char* key : {"autoupdate_installer", "autoupdate_cached_installer"}) {
        if (const std::string file = m_settings.getValue(key); !file.empty()) {
            CFile::remove(file, true);
            m_settings.deleteValue(key);  // last, so that a file can't stay behind unknown
        }
    }
}

bool CAutoUpdaterClient::softwareUpdateProgress(const std::string& host, int64_t bytes,
                                                bool isStarting) {
    constexpr int most = std::numeric_limits<int>::max();
    if (bytes > most && isStarting)
        LOG(AUTO_UPDATER, WARNING)
            << "CAutoUpdaterClient::softwareUpdateProgress size greater than maximum of " << most;
    eventProgress.emit(host, int(std::min<int64_t>(bytes, most)), isStarting);
    return true;
}

void CAutoUpdaterClient::terminateProcess() {
    TRACE(AUTO_UPDATER, DBG1, "CAutoUpdaterClient::terminateProcess");
    AServiceWin32::ReportStopped();
    tavlo::flush();
    _exit(0);
}
