#include "agent/core/proxy_search.h"

#include "log/log.h"

namespace harlen {

void ProxySearch::start(bool isForUser) {
    if (isRunning())
        return;
    m_thread.wait();  // the thread before may not have quite ended
    m_isDone = false;
    m_thread.start("proxy-detect", [this, isForUser] {
        try {
            m_factory.detectProxy(60, isForUser);
        } catch (const std::exception& error) {
            LOG(HARLEN_CLIENT, ERROR) << "exception detecting proxy settings: " << error.what();
        }
        m_isDone = true;
        eventFinished.emit();
    });
}

}  // namespace harlen
