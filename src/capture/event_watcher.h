#pragma once

#include <memory>
#include <string>

#include "runtime/context.h"
#include "runtime/signals.h"

namespace nspw {

class CaptureDevice;

// Has the device choose its method again when the displays have changed. On Windows 8, where apps
// and launcher may cover a display, it also keeps the option that tells so. It works on the
// thread of the desktop's context, but any thread may destroy it.
class CaptureEventWatcher {
public:
    explicit CaptureEventWatcher(CaptureDevice& device);

private:
    void setUp(const std::shared_ptr<CallDelegator::Handle>& thread);
    void onApp(const std::string& display, bool visible);
    void onLauncher(bool visible);
    void publish();

    CaptureDevice& m_device;
    bool m_isAppVisible = false;
    bool m_isLauncherVisible = false;
    std::shared_ptr<void> m_displays;
    std::shared_ptr<void> m_apps;
    // Dies first. Then nothing here runs any more.
    std::unique_ptr<CallDelegator> m_delegator;
};

}  // namespace nspw
