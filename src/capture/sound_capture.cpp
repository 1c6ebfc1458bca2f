#include "capture/sound_capture.h"

#include <algorithm>
#include <array>
#include <stdexcept>

#include "log/log.h"
#include "runtime/clocks.h"

namespace nspw {

namespace {

using namespace std::chrono_literals;

constexpr size_t blockSize = 48000 * 2 * 2 / 50;

std::unique_ptr<host::PlayedSound> listen(host::SoundDevices& devices) {
    constexpr std::array failures = {
        "Failed to create MMDeviceEnumerator", "Failed to get default audio endpoint",
        "Failed to activate IAudioClient",     "Failed to get mix format",
        "Failed to initialize audio client",   "Failed to get capture client",
        "Failed to start audio client"};
    auto sound = devices.play();
    if (!sound)
        throw std::runtime_error(failures.at(sound.code() - 1));
    return *std::move(sound);
}

std::optional<host::SoundPacket> nextPacket(host::PlayedSound& sound) {
    auto packet = sound.next();
    if (!packet)
        throw std::runtime_error(packet.code() == 1 ? "Failed to get next packet size"
                                                    : "Failed to get buffer");
    return *std::move(packet);
}

}  // namespace

SoundCaptureWinWASAPI::SoundCaptureWinWASAPI(std::shared_ptr<host::SoundDevices> devices,
                                             std::unique_ptr<MicLoopbackProbeInterface> probe)
    : m_devices(std::move(devices)),
      m_probe(probe ? std::move(probe) : std::make_unique<MicLoopbackProbe>(m_devices)) {}

SoundCaptureWinWASAPI::~SoundCaptureWinWASAPI() {
    m_watcher.reset();
    m_isRunning = false;
}

void SoundCaptureWinWASAPI::refuse() {
    m_refused = true;
    eventSoundStopped.emit();
}

bool SoundCaptureWinWASAPI::start() {
    if (m_isRunning || m_refused || eventSoundData.connectionCount() == 0)
        return false;
    if (const MicLoopbackResult result = m_probe->probe(); result.found) {
        LOG(NSPW, WARNING) << "[WASAPI] refusing system sound capture: '" << result.description
                           << "' is set to play back through a playback device";
        refuse();
        return false;
    }
    try {
        m_watcher.reset();
        m_watcher = std::make_unique<MicLoopbackWatcher>(
            *m_probe, *m_devices,
            [this](const std::string& description) {
                LOG(NSPW, WARNING) << "[WASAPI] stopping system sound capture: '" << description
                                   << "' is set to play back through a playback device";
                refuse();
            },
            2000ms);
    } catch (const std::exception& e) {
        LOG(NSPW, ERROR) << "[WASAPI] refusing system sound capture: mic loopback watcher failed "
                            "to start: "
                         << e.what();
        refuse();
        return false;
    }
    if (m_refused)
        return false;
    m_isRunning = true;
    m_thread.start("sound", [this] { record(); });
    return true;
}

void SoundCaptureWinWASAPI::record() {
    try {
        recordBlocks();
        return;
    } catch (const std::exception& e) {
        LOG(NSPW, ERROR) << "[WASAPI] " << e.what();
    } catch (...) {
        LOG(NSPW, ERROR) << "[WASAPI] exception";
    }
    if (m_isRunning)
        eventSoundFailed.emit();
}

// What a block has no room for is dropped, so that blocks stay in step with the packets.
void SoundCaptureWinWASAPI::recordBlocks() {
    const auto sound = listen(*m_devices);
    auto block = std::make_shared<std::vector<char>>();
    bool isClockWrong = false;
    do {
        while (const auto packet = nextPacket(*sound)) {
            if (m_refused || !m_isRunning)
                return;
            const int64_t now = clocks::monotonicMilliseconds();
            const int64_t time = isClockWrong ? now : packet->time.count();
            isClockWrong |= now - time > 500;
            const size_t room = blockSize - block->size();
            const auto end =
                packet->bytes.begin() + ptrdiff_t(std::min(room, packet->bytes.size()));
            block->insert(block->end(), packet->bytes.begin(), end);
            if (block->size() == blockSize)
                eventSoundData.emit(time,
                                    std::exchange(block, std::make_shared<std::vector<char>>()));
        }
    } while (!m_refused && interruptibleSleep(5ms));
}

}  // namespace nspw
