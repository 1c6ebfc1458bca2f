#pragma once

#include <cstdint>
#include <mutex>
#include <string>

#include "agent/common/settings.h"
#include "net/fennor_connection_factory.h"
#include "runtime/signals.h"

namespace harlen {

// The program in which a support session runs. The appliance has it and says which version is to be
// used; the agent keeps a copy.
class SessionClient {
public:
    // Both have to outlive it.
    SessionClient(HarlenClientSettings& settings, CFennorConnectionFactory& factory);

    // Starts a session on request of the appliance or of a link. False when it can't, which is
    // logged. May take as long as download_wqc().
    bool spawnSession(const std::string& startInfo);
    // The path of a program to start, and the start information to give it. On the thread of who
    // asks for the session.
    signals::signal<std::string, std::string> eventLaunchWQC;

    // The path of the approved program, which is downloaded when there is none or a newer one.
    // Throws std::runtime_error when it can't be had. Any thread may call; each waits for the one
    // before.
    std::string download_wqc();

private:
    HarlenClientSettings& m_settings;
    CFennorConnectionFactory& m_factory;
    std::mutex m_mutex;
    int64_t m_lastCheck = 0;
};

}  // namespace harlen
