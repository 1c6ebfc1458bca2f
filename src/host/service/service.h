#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "host/error.h"
#include "host/wait.h"

// Programs that the machine keeps running, whoever is logged on.
//
// A service is a record in the host root. The program harlen-services, started with the machine,
// starts all of them, hands them what they are asked for and starts those again that fail.
namespace host {

enum class ServiceState : uint32_t { Stopped = 1, StartPending, StopPending, Running };

struct ServiceStatus {
    ServiceState state = ServiceState::Stopped;
    uint32_t accepts = 0;     // bits of Accepts
    uint32_t exitCode = 0;    // once stopped; anything but 0 is a failure
    uint32_t checkPoint = 0;  // grows while a pending state makes progress
    uint32_t waitHint = 0;    // milliseconds that such a state may take
};

struct Accepts {
    enum : uint32_t { Stop = 0x01, Shutdown = 0x04, SessionChange = 0x80 };
};

struct ServiceControl {
    enum : uint32_t { Stop = 1, Shutdown = 5, SessionChange = 14, FirstOfUsers = 128 };
    enum : uint32_t { ConsoleConnect = 1 };

    uint32_t code = 0;
    uint32_t eventType = 0;  // of a session change
    uint32_t eventData = 0;  // its session
};

// --- In the service

// Runs `body` on a thread of its own, with the service's name and the arguments of its start, and
// calls `handler` here for every control until the body returns. NotAService: the process wasn't
// started as a service.
//
// A process that ends without having reported that it is stopped, with exit code 0, has failed and
// is started again. When the supervisor itself is gone the service is asked to stop.
ErrorCode runService(std::function<void(const std::vector<std::string>&)> body,
                     const std::function<void(const ServiceControl&)>& handler);

ErrorCode reportStatus(const ServiceStatus& status);

// --- From outside, for the user whom the supervisor belongs to

struct ServiceSettings {
    std::string displayName = {};
    std::vector<std::string> command = {};
    std::string description = {};
    // The first failure takes the first delay and so on, later ones the last, until there was none
    // for the reset period. Without delays a failed service stays down.
    std::vector<std::chrono::milliseconds> restartDelays;
    std::chrono::seconds resetPeriod{};
};

// These need no supervisor. A deleted service that still runs goes when it has ended, and is
// ServiceMarkedForDeletion until then.
ErrorCode createService(std::string_view name, const ServiceSettings& settings);
ErrorCode changeService(std::string_view name, const std::function<void(ServiceSettings&)>& change);
ErrorCode deleteService(std::string_view name);
bool isServiceInstalled(std::string_view name);  // and not deleted

// These return when the service has answered or ended. ServiceSilent: it does neither in time;
// NoSupervisor: nobody runs services here.
ErrorCode startService(std::string_view name, const std::vector<std::string>& arguments = {});
ErrorCode controlService(std::string_view name, uint32_t code);

Result<ServiceStatus> queryService(std::string_view name);
// The same as soon as the service has stopped, or when the wait is over.
Result<ServiceStatus> waitForStop(std::string_view name, const Wait& wait);

}  // namespace host
