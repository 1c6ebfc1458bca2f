#pragma once

#include <mutex>
#include <string>

#include "agent/common/settings.h"
#include "net/fennor_connection_factory.h"
#include "runtime/clocks.h"
#include "runtime/signals.h"
#include "socket/http_response.h"

namespace harlen {

// The program in which a support session runs. The appliance has it and says which version is to be
// used; the agent keeps a copy.
class SessionClient {
public:
    // Both have to outlive it.
    SessionClient(HarlenClientSettings& settings, CFennorConnectionFactory& factory)
        : m_settings(settings), m_factory(factory) {}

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
    std::string findCachedHash();
    std::string store(CHTTPResponse& response);

    HarlenClientSettings& m_settings;
    CFennorConnectionFactory& m_factory;
    std::timed_mutex m_mutex;  // held for a whole download
    clocks::Seconds m_lastCheck;
};

}  // namespace harlen
