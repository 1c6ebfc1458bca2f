#pragma once

#include <memory>

namespace nspw {

// Lowers the hardware acceleration of the display drivers while it lives, which makes copying the
// screen quick on some of them. Should the process end without its destructor, the registry holds
// what the system runs at its next start to undo it.
class DesktopEffectHardwareAcceleration {
public:
    // The one of this process, for as long as anybody holds it.
    static std::shared_ptr<DesktopEffectHardwareAcceleration> acquire();

    DesktopEffectHardwareAcceleration();
    ~DesktopEffectHardwareAcceleration();
    DesktopEffectHardwareAcceleration(const DesktopEffectHardwareAcceleration&) = delete;
    DesktopEffectHardwareAcceleration& operator=(const DesktopEffectHardwareAcceleration&) = delete;

private:
    bool m_changed = false;
};

}  // namespace nspw
