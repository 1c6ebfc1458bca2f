#pragma once

#include <nlohmann/json.hpp>
#include <string>

#include "host/pipe.h"
#include "host/service/service.h"

// What services, those who control them and the supervisor say to each other: JSON objects, one a
// line, over a pipe that only the supervisor's user can open. For src/host/service only.
namespace host {

inline constexpr auto supervisorPipe = "harlen-services";

NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE(ServiceStatus, state, accepts, exitCode, checkPoint, waitHint)
NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE(ServiceControl, code, eventType, eventData)

class Conversation {
public:
    explicit Conversation(Pipe pipe) : m_pipe(std::move(pipe)) {}

    ErrorCode say(const nlohmann::json& message);  // never waits
    Result<nlohmann::json> hear(const Wait& wait);

    Result<Peer> peer() const { return m_pipe.peer(); }
    void end() { m_pipe.close(); }  // also for a thread that hears

private:
    Pipe m_pipe;
    std::string m_heard;  // and not yet given out
};

}  // namespace host
