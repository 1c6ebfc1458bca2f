#include "capture/capture_method.h"

#include "capture/capture_device.h"
#include "log/log.h"

namespace nspw {

ScreenCaptureMethod::ScreenCaptureMethod(CaptureDevice& device)
    : m_device(device), m_frameBuffer(std::make_shared<FrameBuffer>()) {}

std::shared_ptr<FrameBuffer> ScreenCaptureMethod::frameBuffer() const {
    const std::lock_guard lock(m_frameBufferMutex);
    return m_frameBuffer;
}

void ScreenCaptureMethod::setFrameBuffer(std::shared_ptr<FrameBuffer> frameBuffer) {
    const std::lock_guard lock(m_frameBufferMutex);
    m_frameBuffer.swap(frameBuffer);
}

bool ScreenCaptureMethod::open(const std::string&) {
    frameBuffer()->Resize(m_device.currentDisplayRect().size(), formats::xrgb32);
    return true;
}

void ScreenCaptureMethod::close() {
    setFrameBuffer(std::make_shared<FrameBuffer>());
}

void ScreenCaptureMethod::capture(const Rectangle&, Size, std::vector<MoveRect>*, Region*) {
    LOG(NSPW, WARNING) << "Default capture method resetting to attempt upgrade";
    eventReset.emit();
}

bool ScreenCaptureMethod::snapshot(const Rectangle&, BitmapBuffer&) {
    return false;
}

}  // namespace nspw
