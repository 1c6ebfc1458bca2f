#pragma once

#include <functional>
#include <mutex>
#include <optional>
#include <string>

#include "host/named_lock.h"
#include "runtime/thread.h"

// Lets only one process hold a name, in each session of a user or on the whole machine:
//
//     ASingletonApp guard("harl-ui-" + suffix, false);
//     if (!guard.tryLock(3s, false))
//         return 31;
//
// It is held until unlock() or the end of the process, however that comes.
class ASingletonApp {
public:
    // `onKill` runs, on a thread of its own, when another process asks this one to end. With
    // `closeOnKill` the name is free before that, else until the process has ended.
    ASingletonApp(const std::string& appName, bool isSystemWide, std::function<void()> onKill = {},
                  bool closeOnKill = false);
    ~ASingletonApp();

    // Waits for another holder to go, after asking it to end when `kill` is set. False: it is still
    // there. Throws std::runtime_error when the system can't keep the name.
    bool tryLock(std::chrono::seconds timeout, bool kill);
    void unlock();  // fine in `onKill`, too

private:
    bool isLocked();
    void waitForKill();

    const std::string m_appName, m_name;
    const host::InstanceLock::Reach m_reach;
    const std::function<void()> m_onKill;
    const bool m_closeOnKill;

    std::mutex m_mutex;  // for these
    std::optional<host::InstanceLock> m_lock;
    bool m_isUnlocking = false;

    CThread m_killerThread;
};
