#pragma once

#include <chrono>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <string>

#include "host/desktop/sound.h"
#include "runtime/thread.h"

// A microphone may be set to play back at once what it hears. Whoever records the machine's sound
// would then send it, too. What can't be found out counts as such a microphone.
namespace nspw {

struct MicLoopbackResult {
    bool found = false;
    std::string description;  // the device, or what couldn't be found out
};

class MicLoopbackProbeInterface {
public:
    virtual ~MicLoopbackProbeInterface() = default;
    virtual MicLoopbackResult probe() = 0;
};

class MicLoopbackProbe : public MicLoopbackProbeInterface {
public:
    explicit MicLoopbackProbe(std::shared_ptr<host::SoundDevices> devices)
        : m_devices(std::move(devices)) {}
    MicLoopbackResult probe() override;

private:
    const std::shared_ptr<host::SoundDevices> m_devices;
};

// Looks until it has found one, then calls back on a thread of its own and is done.
class MicLoopbackWatcher {
public:
    using OnDetected = std::function<void(const std::string& description)>;

    MicLoopbackWatcher(MicLoopbackProbeInterface& probe, host::SoundDevices& devices,
                       OnDetected onDetected, std::chrono::milliseconds pollInterval);

private:
    void watch();
    std::string waitUntilFound();  // empty: asked to stop

    MicLoopbackProbeInterface& m_probe;
    host::SoundDevices& m_devices;
    const OnDetected m_onDetected;
    const std::chrono::milliseconds m_pollInterval;
    std::mutex m_mutex;
    std::condition_variable_any m_noticed;
    bool m_hasChanged = false;
    CThread m_thread;
};

}  // namespace nspw
