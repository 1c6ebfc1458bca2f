#include "capture/event_watcher.h"

#include <algorithm>

#include "capture/capture_device.h"
#include "host/desktop/screen.h"
#include "platform/environment.h"

namespace nspw {

CaptureEventWatcher::CaptureEventWatcher(CaptureDevice& device) : m_device(device) {
    if (!device.desktop().context())
        return;
    m_delegator = device.desktop().context()->createCallDelegator();
    m_delegator->defer([this, thread = m_delegator->handle()] { setUp(thread); });
}

// Whoever calls back does so on a thread of his own, maybe after this object's end.
void CaptureEventWatcher::setUp(const std::shared_ptr<CallDelegator::Handle>& thread) {
    m_displays = host::screen().onDisplaysChanged(
        [this, thread] { thread->defer([this] { m_device.eventReset.emit(); }); });

    using namespace CEnvironment;
    if (!IsOSAtLeast(Windows8, GetOSType()) || IsOSAtLeast(Windows10, GetOSType()))
        return;
    const auto visibility = host::screen().appVisibility();
    if (visibility) {
        m_apps = visibility->watch(
            [this, thread](const std::string& display, bool visible) {
                thread->defer([this, display, visible] { onApp(display, visible); });
            },
            [this, thread](bool visible) {
                thread->defer([this, visible] { onLauncher(visible); });
            });
        m_isAppVisible = visibility->isAppVisible(m_device.currentDisplayName());
        m_isLauncherVisible = visibility->isLauncherVisible();
    }
    publish();
}

// Another display doesn't matter, if one knows which is captured.
void CaptureEventWatcher::onApp(const std::string& display, bool visible) {
    const std::string current = m_device.currentDisplayName();
    const auto names = m_device.desktop().displayNames();
    const bool isKnown = std::ranges::find(names, current) != names.end();
    if (!isKnown || current == display)
        m_isAppVisible = visible;
    publish();
}

void CaptureEventWatcher::onLauncher(bool visible) {
    m_isLauncherVisible = visible;
    publish();
}

void CaptureEventWatcher::publish() {
    m_device.options().setBool(keys::annotationsRestricted, m_isAppVisible || m_isLauncherVisible);
}

}  // namespace nspw
