#include "capture/mic_loopback.h"

#include <array>
#include <exception>

#include "log/log.h"

namespace nspw {

using host::RecordingDevice;

MicLoopbackResult MicLoopbackProbe::probe() {
    const host::RecordingDevices devices = m_devices->recording();
    if (devices.failedStep) {
        constexpr std::array<std::pair<const char*, const char*>, 3> failures{{
            {"create MMDeviceEnumerator", "device enumerator unavailable"},
            {"enumerate capture endpoints", "capture endpoint enumeration failed"},
            {"count capture endpoints", "capture endpoint count failed"},
        }};
        const auto& [step, description] = failures.at(size_t(devices.failedStep - 1));
        LOG(NSPW, ERROR) << "[MicLoopback] failed to " << step << ", hr=" << devices.code;
        return {true, description};
    }
    for (size_t i = 0; i < devices.all.size(); ++i) {
        const RecordingDevice& device = devices.all[i];
        if (device.access == RecordingDevice::Access::NoDevice) {
            LOG(NSPW, ERROR) << "[MicLoopback] failed to open capture endpoint " << i;
            return {true, "capture endpoint unreadable"};
        }
        if (device.access == RecordingDevice::Access::NoProperties) {
            LOG(NSPW, ERROR) << "[MicLoopback] failed to open property store for endpoint " << i;
            return {true, "capture endpoint properties unreadable"};
        }
        if (device.listening == RecordingDevice::Listening::Off)
            continue;
        const bool isOn = device.listening == RecordingDevice::Listening::On;
        return {true, (device.name.empty() ? "(unnamed device)" : device.name) +
                          (isOn ? "" : " (listen state unreadable)")};
    }
    return {};
}

MicLoopbackWatcher::MicLoopbackWatcher(MicLoopbackProbeInterface& probe,
                                       host::SoundDevices& devices, OnDetected onDetected,
                                       std::chrono::milliseconds pollInterval)
    : m_probe(probe),
      m_devices(devices),
      m_onDetected(std::move(onDetected)),
      m_pollInterval(pollInterval) {
    m_thread.start("mic-loopback", [this] { watch(); });
}

void MicLoopbackWatcher::watch() {
    std::string description;
    try {
        description = waitUntilFound();
    } catch (const std::exception& e) {
        LOG(NSPW, ERROR) << "[MicLoopback] watch thread failed: " << e.what();
        description = std::string("watch thread exception: ") + e.what();
    } catch (...) {
        LOG(NSPW, ERROR) << "[MicLoopback] watch thread failed: unknown exception";
        description = "watch thread exception: unknown";
    }
    if (description.empty())
        return;
    try {
        m_onDetected(description);
    } catch (const std::exception& e) {
        LOG(NSPW, ERROR) << "[MicLoopback] onDetected callback threw: " << e.what();
    } catch (...) {
        LOG(NSPW, ERROR) << "[MicLoopback] onDetected callback threw an unknown exception";
    }
}

std::string MicLoopbackWatcher::waitUntilFound() {
    const auto notices = m_devices.onChange([this] {
        const std::lock_guard lock(m_mutex);
        m_hasChanged = true;
        m_noticed.notify_all();
    });
    if (!notices) {
        LOG(NSPW, WARNING) << "[MicLoopback] endpoint notifications unavailable (hr="
                           << notices.code() << "); falling back to polling every "
                           << m_pollInterval.count() << "ms";
    }
    while (!AThread::current().isStopRequested()) {
        const MicLoopbackResult result = m_probe.probe();
        if (result.found) {
            LOG(NSPW, WARNING) << "[MicLoopback] system sound capture blocked: '"
                               << result.description
                               << "' is set to play back through a playback device";
            return result.description;
        }
        std::unique_lock lock(m_mutex);
        AThread::waitFor(m_noticed, lock, host::Wait{m_pollInterval},
                         [this] { return m_hasChanged; });
        m_hasChanged = false;
    }
    return {};
}

}  // namespace nspw
