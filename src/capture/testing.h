#pragma once

#include <memory>

#include "capture/capture_device.h"
#include "capture/gpu_scaler.h"
#include "host/clock.h"

namespace nspw {

// What one asks of a device takes some steps on its queue. Returns when they are done.
inline void settle(CaptureDevice& device) {
    for (int i = 0; i < 5; ++i)
        device.context().getQueue().waitForFlush();
}

// A graphics adapter that does nothing in less than no time, until a test lets it work.
class QuickDevice : public host::GraphicsDevice {
public:
    bool isProcessor() const override { return false; }
    void run(int rows, const std::function<void(int)>& kernel) override {
        if (works)
            GraphicsDevice::run(rows, kernel);
        else
            host::shiftClocks({}, std::chrono::seconds(-10));
    }

    bool works = false;
};

// A scaler on a device that passed for a quick one and works from now on.
inline std::shared_ptr<ImageScalerD3D> makeScaler(const std::shared_ptr<QuickDevice>& device) {
    auto scaler = std::make_shared<ImageScalerD3D>(device);
    device->works = true;
    return scaler;
}

}  // namespace nspw
