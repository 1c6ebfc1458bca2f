#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "capture/capture_device.h"
#include "host/desktop/duplication.h"

namespace nspw {

// Captures the frames that the displays get: quicker than copying the screen, as only what has
// changed is copied. A display that keeps failing is left to the other methods.
class ScreenCaptureWinDXGI : public ScreenCaptureMethod {
public:
    // Throws std::runtime_error where there is no duplication or it isn't wanted.
    ScreenCaptureWinDXGI(CaptureDevice& device, std::shared_ptr<host::Duplication> duplication);
    ~ScreenCaptureWinDXGI() override;

    std::string name() const override { return "DXGI"; }
    bool open(const std::string& display) override;
    void close() override;
    // Always unscaled, and without moves and changes.
    void capture(const Rectangle& part, Size scaledSize, std::vector<MoveRect>* moves,
                 Region* changed) override;
    std::optional<GpuFrame> AcquireGPUResidentFrame() override;

private:
    struct Output;
    struct Failures {
        int failed = 0;
        int lost = 0;
    };

    // Read anew each time: a bound option may still be about to hear of the change that led here.
    bool isSecure() const { return m_device.options().getBool(keys::desktopSecure); }
    bool isPrivate() const { return m_device.options().getBool(keys::displayPrivacy); }

    std::vector<host::DisplayOutput> wantedOutputs(const std::string& display);
    std::unique_ptr<Output> duplicate(const host::DisplayOutput& output);
    bool canConvert(Output& output);
    host::Result<host::DisplayFrame> nextFrame(Output& output, const char* road,
                                               std::chrono::milliseconds limit);
    bool captureOutput(Output& output, const Rectangle& part);
    void copyPixels(const Output& output, const uint8_t* bytes, const Region& wanted);

    const std::shared_ptr<host::Duplication> m_duplication;

    // Guards all below, and the adapters. Taken after the device's and before a frame buffer's.
    const std::shared_ptr<std::recursive_mutex> m_mutex;
    std::vector<std::unique_ptr<Output>> m_outputs;
    Point m_origin;                              // of the frame buffer on the desktop
    std::map<std::string, Failures> m_failures;  // by display, until it works again
};

}  // namespace nspw
