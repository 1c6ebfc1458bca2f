#include "agent/core/proxy_detection.h"

#include "runtime/scope_exit.h"

namespace harlen {

void ProxyDetection::start(bool isForUser) {
    if (isRunning())
        return;
    m_thread.wait();  // the thread before may not have quite ended
    m_isDone = false;
    m_thread.start("proxy-detect", [this, isForUser] {
        try {
            detect(isForUser);
        } catch (const std::exception& error) {
            LOG(HARLEN_CLIENT, ERROR) << "exception detecting proxy settings: " << error.what();
        }
        m_isDone = true;
        eventFinished.emit();
    });
}

void ProxyDetection::detect(bool isForUser) {
    constexpr int timeoutSeconds = 60;
    if (!isForUser) {
        m_factory.detectProxy(timeoutSeconds, false);
        return;
    }
    const bool wasUIEnabled = m_factory.isUIEnabled();
    const ScopeExit restore{[&] { m_factory.setUIEnabled(wasUIEnabled); }};
    m_factory.setUIEnabled(true);
    m_factory.detectProxy(timeoutSeconds, true);
}

}  // namespace harlen
