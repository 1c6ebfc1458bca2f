#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "capture/pixels/frame_buffer.h"
#include "host/desktop/duplication.h"
#include "runtime/signals.h"

namespace nspw {

class CaptureDevice;

// A window that lay at `source` before, with the same content.
struct MoveRect {
    Rectangle destination;
    Point source;

    bool operator==(const MoveRect&) const = default;
};

// One way to copy the pixels of a display. A capture device has several and uses the first one
// that can open the display.
//
// This class itself is the last resort: it opens everything, captures nothing, and asks each time
// whether another method can do better by now. Except for snapshot() everything happens on the
// device's thread.
class ScreenCaptureMethod {
public:
    explicit ScreenCaptureMethod(CaptureDevice& device);
    virtual ~ScreenCaptureMethod() = default;
    ScreenCaptureMethod(const ScreenCaptureMethod&) = delete;
    ScreenCaptureMethod& operator=(const ScreenCaptureMethod&) = delete;

    virtual std::string name() const { return "Default"; }

    virtual bool open(const std::string& display);
    virtual void close();

    // Copies that part of the desktop into the frame buffer, scaled when there is a size for it.
    // `moves` and `changed`, which may be null, get what has moved and changed since.
    virtual void capture(const Rectangle& part, Size scaledSize, std::vector<MoveRect>* moves,
                         Region* changed);
    std::shared_ptr<FrameBuffer> frameBuffer() const;

    // Fills a bitmap with a whole display, without open(). False when the method can't; a copy that
    // fails leaves the bitmap as it was.
    virtual bool snapshot(const Rectangle& display, BitmapBuffer& target);

    // A frame that stays in the adapter's memory. It may be used while the lock is held.
    struct GpuFrame {
        std::shared_ptr<host::Texture> texture;  // null: nothing new
        std::shared_ptr<host::GraphicsDevice> device;
        host::Rotation rotation = host::Rotation::None;
        std::shared_ptr<std::recursive_mutex> deviceMutex;  // for whoever uses the device later
        std::unique_lock<std::recursive_mutex> lock = {};
    };
    // Nothing when the method has no such frames now. Any thread may call.
    virtual std::optional<GpuFrame> AcquireGPUResidentFrame() { return std::nullopt; }

    // Asks the device to choose a method again.
    signals::signal<> eventReset;

protected:
    void setFrameBuffer(std::shared_ptr<FrameBuffer> frameBuffer);

    CaptureDevice& m_device;

private:
    mutable std::mutex m_frameBufferMutex;
    std::shared_ptr<FrameBuffer> m_frameBuffer;
};

}  // namespace nspw
