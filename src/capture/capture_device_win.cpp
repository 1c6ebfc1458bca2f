#include "capture/capture_device_win.h"

#include "capture/dxgi_capture.h"
#include "capture/gdi_capture.h"
#include "log/log.h"
#include "runtime/clocks.h"

namespace nspw {

std::vector<CaptureMethodMaker> captureMethods() {
    return {
        [](CaptureDeviceWin& device) {
            return std::make_shared<ScreenCaptureWinDXGI>(device, host::makeDuplication());
        },
        [](CaptureDeviceWin& device) { return std::make_shared<ScreenCaptureWinGDI>(device); },
    };
}

CaptureDeviceWin::CaptureDeviceWin(Desktop& desktop, Options& options,
                                   KeyboardServerWin32* keyboard, PointerServerWin32* pointer,
                                   const std::vector<CaptureMethodMaker>& methods)
    : CaptureDevice(desktop, options),
      m_keyboard(keyboard),
      m_pointer(pointer),
      m_gpuEnabled(options, keys::gpuEnabled) {
    for (const CaptureMethodMaker& make : methods) {
        try {
            addCaptureMethod(make(*this));
        } catch (const std::exception& e) {
            LOGF(NSPW, INFO, "%s\n", e.what());
        }
    }
}

CaptureDeviceWin::~CaptureDeviceWin() {
    Stop();
}

void CaptureDeviceWin::attachHooks() {
    if (m_keyboard) {
        m_keyboard->turnCapsLockOff();
        m_keyboard->attach(&context());
    }
    if (m_pointer)
        m_pointer->attach(&context());
    m_sound = std::make_unique<SoundCaptureWinWASAPI>();
    m_sound->eventSoundData.connect(desktop().eventSoundData);
    m_sound->eventSoundFailed.connect(desktop().eventSoundFailed);
    m_sound->eventSoundStopped.connect(desktop().eventSoundStopped);
    m_sound->start();
    m_eventWatcher = std::make_unique<CaptureEventWatcher>(*this);
}

void CaptureDeviceWin::detachHooks() {
    m_eventWatcher.reset();
    m_sound.reset();
    if (m_keyboard)
        m_keyboard->attach(nullptr);
    if (m_pointer)
        m_pointer->attach(nullptr);
}

host::Result<host::Cursor> CaptureDeviceWin::currentCursor() {
    const std::lock_guard lock(m_pointerMutex);
    auto cursor = host::screen().cursor(m_cursorFrame);
    m_cursorFrame = cursor && cursor->frames > 1 ? (m_cursorFrame + 1) % cursor->frames : 0;
    return cursor;
}

std::shared_ptr<PointerImage> CaptureDeviceWin::pointerImage() {
    const auto current = currentCursor();
    const host::Cursor& cursor = current ? *current : host::arrowCursor();
    const std::lock_guard lock(m_pointerMutex);
    // Programs may make new ones again and again.
    constexpr size_t most = 100;
    if (m_pointerImages.size() >= most && !m_pointerImages.contains(cursor.id))
        m_pointerImages.clear();
    auto& image = m_pointerImages[cursor.id];
    if (!image)
        image = pointerImageOfCursor(cursor);
    return image;
}

std::shared_ptr<ImageScalerD3D> CaptureDeviceWin::gpuScalerFor(const Device& device) {
    if (m_gpuScaler && m_gpuScaler->device() == device)
        return m_gpuScaler;
    if (device == m_gpuRefused)
        return nullptr;
    m_gpuScaler = std::make_shared<ImageScalerD3D>(device);
    if (!m_gpuScaler->gpuPreferred()) {
        m_gpuScaler = nullptr;
        m_gpuRefused = device;
    }
    return m_gpuScaler;
}

int CaptureDeviceWin::grabVideoFrame(std::shared_ptr<VideoFrame>& frame,
                                     const std::function<bool()>& isRefused) {
    if ((isRefused && isRefused()) || !m_gpuEnabled.value())
        return 0;
    const std::lock_guard lock(mutex());
    constexpr int64_t shortest = 33;
    if (m_keptFrame && clocks::monotonicMilliseconds() - m_keptFrameTime < shortest) {
        frame = m_keptFrame;
        return m_videoFrameCount;
    }
    const auto source = currentCaptureMethod()->AcquireGPUResidentFrame();
    if (!source)
        return 0;
    if (source->texture) {
        auto made = makeVideoFrame(*source);
        if (!made)
            return 0;
        m_keptFrame = std::move(made);
        m_keptFrameTime = clocks::monotonicMilliseconds();
        ++m_videoFrameCount;
    }
    frame = m_keptFrame;
    return frame ? m_videoFrameCount : 0;
}

// A copy, as the adapter needs the frame itself back.
std::shared_ptr<VideoFrameD3D> CaptureDeviceWin::makeVideoFrame(
    const ScreenCaptureMethod::GpuFrame& source) {
    const auto scaler = gpuScalerFor(source.device);
    if (!scaler)
        return nullptr;
    using host::Rotation;
    const Rotation rotation = source.rotation;
    const host::Texture& from = *source.texture;
    const bool isStraight = rotation == Rotation::None || rotation == Rotation::Unspecified;
    const bool isTurned = rotation == Rotation::By90 || rotation == Rotation::By270;
    const auto texture = source.device->createTexture(
        isTurned ? from.height : from.width, isTurned ? from.width : from.height,
        isStraight ? from.format : host::Texture::Rgba);
    if (!texture)
        return nullptr;
    if (isStraight)
        texture->bytes = from.bytes;
    else if (!scaler->rotate(from, *texture, rotation))
        return nullptr;
    return std::make_shared<VideoFrameD3D>(texture, scaler, source.deviceMutex);
}

void CaptureDeviceWin::dropVideoFrame() {
    m_keptFrame = nullptr;
    m_keptFrameTime = 0;
}

}  // namespace nspw
