#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <vector>

#include "capture/mic_loopback.h"
#include "host/desktop/sound.h"
#include "runtime/signals.h"
#include "runtime/thread.h"

namespace nspw {

// Records what the machine plays, in blocks of 20 ms: 48 kHz, 16 bits, stereo. It refuses to, for
// good, while a microphone is set to be played back (mic_loopback.h).
//
// The signals come from threads of its own, and a slot must not destroy it.
class SoundCaptureWinWASAPI {
public:
    explicit SoundCaptureWinWASAPI(
        std::shared_ptr<host::SoundDevices> devices = host::soundDevices(),
        std::unique_ptr<MicLoopbackProbeInterface> probe = nullptr);
    ~SoundCaptureWinWASAPI();

    // False when it records already, nobody listens, or it refuses.
    bool start();

    // Milliseconds, and a block that the receiver may keep.
    signals::signal<int64_t, std::shared_ptr<std::vector<char>>> eventSoundData;
    signals::signal<> eventSoundFailed;
    signals::signal<> eventSoundStopped;  // or not even begun, for the microphone's sake

private:
    void refuse();
    void record();
    void recordBlocks();

    const std::shared_ptr<host::SoundDevices> m_devices;
    const std::unique_ptr<MicLoopbackProbeInterface> m_probe;
    std::atomic<bool> m_refused = false;
    std::atomic<bool> m_isRunning = false;
    std::unique_ptr<MicLoopbackWatcher> m_watcher;
    CThread m_thread;
};

}  // namespace nspw
