#pragma once

#include <memory>
#include <string>

#include "capture/capture_device_win.h"
#include "capture/pixels/frame_buffer.h"

namespace nspw {

// A small picture of the primary display, as the appliance shows it:
//
//     const auto desktop = nspw::createDesktopWin();
//     const std::string thumbnail = nspw::ScreenSnapshot(*desktop, 60, 45).grabBitmapFile();
//
// It has 16 bits a pixel and an even width. What can't be captured is black. The desktop must
// outlive the snapshot.
class ScreenSnapshot {
public:
    // With a device the caller chooses how, and with options of his which display.
    ScreenSnapshot(Desktop& desktop, int width, int height, CaptureDevice* device = nullptr,
                   Options* options = nullptr, CaptureDevice::RegionProvider visiblePart = {});

    // A new picture each time, as the bytes of a BMP file. Empty for a size of nothing.
    std::string grabBitmapFile();

private:
    Options m_ownOptions;
    Options& m_options;
    std::unique_ptr<CaptureDevice> m_ownDevice;
    CaptureDevice* m_device;
    const CaptureDevice::RegionProvider m_visiblePart;
    FrameBufferWin32 m_frameBuffer;
};

}  // namespace nspw
