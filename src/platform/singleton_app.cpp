#include "platform/singleton_app.h"

#include <algorithm>
#include <stdexcept>

#include "log/log.h"

using host::Error;
using host::InstanceLock;

ASingletonApp::ASingletonApp(const std::string& appName, bool isSystemWide,
                             std::function<void()> onKill, bool closeOnKill)
    : m_appName(appName),
      m_name(std::string(isSystemWide ? "Global\\" : "Local\\") +
             "{BEA6EBFD-697A-48f3-B5CC-E2DD3991EAEB}" + appName),
      m_reach(isSystemWide ? InstanceLock::Reach::System : InstanceLock::Reach::Session),
      m_onKill(std::move(onKill)),
      m_closeOnKill(closeOnKill) {}

ASingletonApp::~ASingletonApp() {
    unlock();
}

bool ASingletonApp::isLocked() {
    const std::lock_guard lock(m_mutex);
    return m_lock.has_value();
}

bool ASingletonApp::tryLock(std::chrono::seconds timeout, bool kill) {
    TRACE(UTIL, DBG3, "ASingletonApp::tryLock");
    LOG(UTIL, DBG3) << "appName: " << m_appName << " eventName: " << m_name
                    << " isSystemWide: " << (m_reach == InstanceLock::Reach::System)
                    << " timeout: " << timeout.count() << " kill: " << kill;
    if (isLocked())
        return true;
    if (kill)
        InstanceLock::askToEnd(m_name, m_reach);

    // One look more than the time-out has, so that there is always a second one.
    constexpr std::chrono::milliseconds pause(250);
    auto taken = InstanceLock::take(m_name, m_reach);
    const auto isHeld = [&] {
        return taken.code() == Error::Exists ||
               (taken.code() == Error::NotAllowed && m_reach == InstanceLock::Reach::System);
    };
    host::waitUntil(host::Wait{timeout + pause}, [&](auto slice) {
        if (!isHeld() || !interruptibleSleep(std::min(slice, pause)))
            return true;
        taken = InstanceLock::take(m_name, m_reach);
        return false;
    });
    if (isHeld())
        return false;
    if (!taken) {
        LOGF(UTIL, ERROR, "error creating event: 0x%x", taken.code());
        throw std::runtime_error("ASingletonApp::tryLock -- error creating event: " +
                                 std::to_string(taken.code()));
    }

    m_killerThread.wait();  // of a hook that has unlocked
    m_isUnlocking = false;
    m_lock = *std::move(taken);
    if (m_onKill || m_closeOnKill)
        m_killerThread.start("snglton(" + m_appName + ")", [this] { waitForKill(); });
    return true;
}

void ASingletonApp::waitForKill() {
    m_lock->waitForRequest({});
    {
        const std::lock_guard lock(m_mutex);
        if (m_isUnlocking)
            return;
        if (m_closeOnKill)
            m_lock.reset();
    }
    if (!m_onKill)
        return;
    try {
        m_onKill();
    } catch (const std::exception& error) {
        LOG(UTIL, ERROR) << "kill thread aborted -- caught exception -- " << error.what();
    } catch (...) {
        LOG(UTIL, ERROR) << "kill thread aborted -- caught unknown exception";
    }
}

void ASingletonApp::unlock() {
    TRACE(UTIL, DBG3, "ASingletonApp::unlock");
    {
        // The request must wake our own thread, not end somebody who has the name by now.
        const std::lock_guard lock(m_mutex);
        m_isUnlocking = true;
        if (m_lock && m_killerThread.isRunning())
            InstanceLock::askToEnd(m_name, m_reach);
    }
    m_killerThread.wait();  // returns at once in the hook
    const std::lock_guard lock(m_mutex);
    m_lock.reset();
}
