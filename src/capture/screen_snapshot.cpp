#include "capture/screen_snapshot.h"

#include <algorithm>

#include "capture/gdi_capture.h"
#include "capture/pixels/bitmap_file.h"

namespace nspw {

ScreenSnapshot::ScreenSnapshot(Desktop& desktop, int width, int height, CaptureDevice* device,
                               Options* options, CaptureDevice::RegionProvider visiblePart)
    : m_options(options ? *options : m_ownOptions),
      m_device(device),
      m_visiblePart(std::move(visiblePart)) {
    const auto limited = [](int size) { return uint16_t(std::clamp(size, 0, 0xFFFF)); };
    const Size size{uint16_t(limited(width) & ~1), limited(height)};
    if (size.isEmpty())
        return;
    const OptionsDisplayReflector displays(desktop, m_options);
    if (!m_device) {
        // Only this method makes single pictures. Others cost time before they are of use.
        const auto method = [](CaptureDeviceWin& owner) {
            return std::make_shared<ScreenCaptureWinGDI>(owner);
        };
        m_ownDevice = std::make_unique<CaptureDeviceWin>(desktop, m_options, nullptr, nullptr,
                                                         std::vector<CaptureMethodMaker>{method});
        m_device = m_ownDevice.get();
    }
    m_frameBuffer.Resize(size, formats::rgb565);
    m_frameBuffer.lockFormat();
}

std::string ScreenSnapshot::grabBitmapFile() {
    if (!m_device)
        return {};
    m_device->TakeSnapshot(m_options.getString(keys::displayCurrent), m_frameBuffer, m_visiblePart);
    return writeBitmapFile(m_frameBuffer);
}

}  // namespace nspw
