#pragma once

#include <functional>
#include <map>
#include <memory>
#include <vector>

#include "capture/capture_device.h"
#include "capture/event_watcher.h"
#include "capture/gpu_scaler.h"
#include "capture/keyboard_server.h"
#include "capture/pointer_image.h"
#include "capture/pointer_server.h"
#include "capture/sound_capture.h"
#include "capture/video_frame.h"

namespace nspw {

class CaptureDeviceWin;

// Makes a method for a device. What throws std::exception doesn't work on this machine.
using CaptureMethodMaker =
    std::function<std::shared_ptr<ScreenCaptureMethod>(CaptureDeviceWin& device)>;

// All there are, the best first.
std::vector<CaptureMethodMaker> captureMethods();

// The capture device for this machine: with its methods, the pointer's picture, and frames that
// stay on the graphics adapter. While its thread runs it also serves remote input, records what the
// machine plays, and notices changes of the displays.
class CaptureDeviceWin : public CaptureDevice {
public:
    // The servers may be null, and must outlive the device.
    CaptureDeviceWin(Desktop& desktop, Options& options, KeyboardServerWin32* keyboard = nullptr,
                     PointerServerWin32* pointer = nullptr,
                     const std::vector<CaptureMethodMaker>& methods = captureMethods());
    ~CaptureDeviceWin() override;

    // The next frame of an animated one. Fails when none shows.
    host::Result<host::Cursor> currentCursor();
    // Of the current cursor, or of the arrow when none shows.
    std::shared_ptr<PointerImage> pointerImage() override;
    // On the adapter, where that is quicker than the processor.
    int grabVideoFrame(std::shared_ptr<VideoFrame>& frame,
                       const std::function<bool()>& isRefused = {}) override;

protected:
    void attachHooks() override;
    void detachHooks() override;
    void dropVideoFrame() override;

private:
    using Device = std::shared_ptr<host::GraphicsDevice>;

    std::shared_ptr<ImageScalerD3D> gpuScalerFor(const Device& device);
    std::shared_ptr<VideoFrameD3D> makeVideoFrame(const ScreenCaptureMethod::GpuFrame& source);

    KeyboardServerWin32* const m_keyboard;
    PointerServerWin32* const m_pointer;
    Option<bool> m_gpuEnabled;

    std::mutex m_pointerMutex;
    std::map<uint64_t, std::shared_ptr<PointerImage>> m_pointerImages;  // by cursor
    int m_cursorFrame = 0;

    std::shared_ptr<ImageScalerD3D> m_gpuScaler;
    Device m_gpuRefused;  // slower than the processor
    std::shared_ptr<VideoFrameD3D> m_keptFrame;
    int64_t m_keptFrameTime = 0;
    int m_videoFrameCount = 0;

    std::unique_ptr<SoundCaptureWinWASAPI> m_sound;
    std::unique_ptr<CaptureEventWatcher> m_eventWatcher;
};

}  // namespace nspw
