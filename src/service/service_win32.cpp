#include "service/service_win32.h"

#include <unistd.h>

#include <cstdlib>
#include <sstream>
#include <thread>

#include "log/config.h"
#include "log/log.h"
#include "platform/environment.h"
#include "platform/folders.h"
#include "platform/shexec.h"

using namespace std::chrono_literals;
using host::Error;
using host::ErrorCode;
using host::ServiceControl;
using host::ServiceState;

namespace {

std::atomic<AServiceWin32*> currentService = nullptr;  // the one that runs in this process

constexpr auto quietRestart = "--quiet-restart-service";

bool succeeded(ErrorCode error, const char* function, const char* step) {
    if (error)
        LOGF(UTIL, ERROR, "FAIL: %s %s %u", function, step, error);
    return !error;
}

// Without having reported that it is stopped, so the service starts again.
[[noreturn]] void endAsFailed() {
    AServiceWin32::CreateDeadmanThread(2s);  // the log may hang
    tavlo::flush();
    _exit(1);
}

}  // namespace

AServiceWin32::AServiceWin32(std::string name, std::chrono::seconds stopWaitHint)
    : m_name(std::move(name)), m_stopWaitHint(stopWaitHint), m_status{ServiceState::StartPending} {}

// Sends the whole record. Once the service has stopped, nothing that comes late may change that.
template <class Change>
void AServiceWin32::report(Change change) {
    const std::lock_guard lock(m_statusMutex);
    if (m_status.state != ServiceState::Stopped)
        change(m_status);
    if (const ErrorCode error = host::reportStatus(m_status))
        LOGF(UTIL, ERROR, "SetServiceStatus error (%u)", error);
}

void AServiceWin32::init(const CCmdLineArgs& arguments) {
    const int at = arguments.find(quietRestart, 1);
    if (at < 0)
        return;
    if (at + 1 == int(arguments.size())) {
        LOG(UTIL, INFO) << "invalid arguments given";
        exit(0);
    }
    LOG(UTIL, INFO) << "restarting service: " << arguments[at + 1] << " in 10s";
    interruptibleSleep(10s);
    AServiceWin32 service(arguments[at + 1], 5s);
    service.Stop(30s);
    interruptibleSleep(3s);
    service.Start();
    exit(0);
}

ErrorCode AServiceWin32::Run() {
    const auto main = [this](const std::vector<std::string>& arguments) {
        AThread::setCurrentName("service");
        TRACE(UTIL, DBG2, "AServiceWin32::StaticServiceMain");
        m_arguments = arguments;
        serviceMain();
    };
    TRACE(UTIL, DBG2, "AServiceWin32::Run");
    currentService = this;
    const ErrorCode error =
        host::runService(main, [this](const auto& control) { handle(control); });
    if (!succeeded(error, "AServiceWin32::Run", "StartServiceCtrlDispatcher"))
        currentService = nullptr;
    return error;
}

void AServiceWin32::serviceMain() {
    TRACE(UTIL, DBG2, "AServiceWin32::ServiceMain");
    report([](auto& status) {
        using host::Accepts;
        status.state = ServiceState::Running;
        status.accepts = Accepts::Stop | Accepts::Shutdown | Accepts::SessionChange;
    });
    setRunningAsService(true);
    try {
        if (const int result = runBody()) {
            LOG(UTIL, ERROR) << "non-zero exit status from service -- " << result;
            endAsFailed();
        }
    } catch (const std::exception& error) {
        LOG(UTIL, ERROR) << "unhandled exception - " << error.what();
        endAsFailed();
    }
    setRunningAsService(false);
    report([](auto& status) { status = {}; });
}

int AServiceWin32::runBody() {
    try {
        return RunService();
    } catch (const QuietRestartService&) {
        const std::string program = CEnvironment::GetExePath().path();
        return shexec_background_detached_argv({program, quietRestart, m_name}) ? 0 : 1;
    }
}

void AServiceWin32::handle(const ServiceControl& control) {
    TRACE(UTIL, DBG2, "AServiceWin32::ServiceControlHandlerEx");
    if (control.code == ServiceControl::Stop || control.code == ServiceControl::Shutdown) {
        report([this](auto& status) {
            status.state = ServiceState::StopPending;
            status.waitHint = uint32_t(m_stopWaitHint.count());
        });
        OnStop();
    } else if (control.code == ServiceControl::SessionChange) {
        Event(control.eventType, control.eventData);
    } else if (control.code & ServiceControl::FirstOfUsers) {
        Event(ServiceControl::FirstOfUsers, control.code & ~ServiceControl::FirstOfUsers);
    }
    report([](auto& status) {
        status.checkPoint = status.state == ServiceState::Running ? 0 : status.checkPoint + 1;
    });
}

void AServiceWin32::ReportStopped() {
    if (AServiceWin32* const service = currentService) {
        service->report([](auto& status) { status = {}; });
        CreateDeadmanThread(2s);
    }
}

void AServiceWin32::CreateDeadmanThread(std::chrono::milliseconds limit) {
    TRACE(UTIL, DBG3, "AServiceWin32::CreateDeadmanThread");
    AServiceWin32* const service = currentService;
    if (!service)
        return;
    auto deadman = std::make_unique<CThread>();
    deadman->start("svc:deadman", [limit] {
        if (interruptibleSleep(limit))
            _exit(1);
    });
    const std::lock_guard lock(service->m_deadmanMutex);
    service->m_deadman = std::move(deadman);
}

bool AServiceWin32::Install(const std::string& displayName, const std::string& description,
                            const std::string& binaryPath,
                            const std::vector<std::string>& arguments,
                            std::chrono::seconds restartDelay) {
    constexpr auto function = "AServiceWin32::Install";
    TRACE(UTIL, DBG2, function);
    host::ServiceSettings settings{displayName, arguments, description, {}, {}};
    settings.command.insert(settings.command.begin(),
                            binaryPath.empty() ? CEnvironment::GetExePath().path() : binaryPath);

    const ErrorCode error = host::createService(m_name, settings);
    if (error != Error::ServiceExists && !succeeded(error, function, "CreateService")) {
        if (error == Error::ServiceMarkedForDeletion)
            LOGF(
                UTIL, ERROR,
                "A previous service named [%s] is still pending removal; Windows will not create a "
                "new service with the same name until the old one finishes deleting. Close "
                "services.msc and any other tool holding a handle to the service, then reboot and "
                "retry.",
                m_name.c_str());
        return false;
    }
    if (restartDelay > 0s)
        SetRestart(restartDelay);
    return true;
}

bool AServiceWin32::SetRestart(std::chrono::milliseconds delay) {
    constexpr auto function = "AServiceWin32::SetRestart";
    TRACE(UTIL, DBG2, function);
    const ErrorCode error = host::changeService(m_name, [delay](auto& settings) {
        settings.resetPeriod = std::chrono::seconds(delay.count());  // long, and so it is meant
        if (delay > 0ms)
            settings.restartDelays = {delay};
    });
    return succeeded(error, function, "ChangeServiceConfig2(2)");
}

bool AServiceWin32::Uninstall() {
    constexpr auto function = "AServiceWin32::Uninstall";
    TRACE(UTIL, DBG2, function);
    // Another installation may take the old one at once, while this service still runs.
    std::ostringstream name;
    name << m_name << "0x" << std::hex << rand();
    ErrorCode error =
        host::changeService(m_name, [&](auto& settings) { settings.displayName = name.str(); });
    succeeded(error, function, "ChangeServiceConfig");
    if (error == Error::ServiceMarkedForDeletion)
        LOGF(UTIL, ERROR,
             "Service [%s] is already pending removal; a prior Uninstall started but Windows has "
             "not "
             "finished cleaning it up because another handle is open. Close services.msc and any "
             "other tool holding a handle to the service, then reboot and retry.",
             m_name.c_str());

    error = host::deleteService(m_name);
    if (error == Error::ServiceMarkedForDeletion)
        LOGF(UTIL, ERROR,
             "Service [%s] is already marked for deletion; Windows is waiting for all open handles "
             "to close before it removes the record. Close services.msc and any other tool holding "
             "a handle to the service, then reboot and retry.",
             m_name.c_str());
    if (!succeeded(error, function, "DeleteService"))
        return false;

    const ErrorCode over = host::waitUntil({{5s}}, [this](auto slice) {
        return !IsInstalled() || (std::this_thread::sleep_for(slice), false);
    });
    if (over)
        LOGF(UTIL, WARNING, "timed out waiting for service [%s] to report uninstalled",
             m_name.c_str());
    else
        LOGF(UTIL, DBG1, "service [%s] did report uninstalled", m_name.c_str());
    return true;
}

bool AServiceWin32::IsInstalled() const {
    return host::isServiceInstalled(m_name);
}

bool AServiceWin32::Start(const std::vector<std::string>& arguments) {
    constexpr auto function = "AServiceWin32::Start";
    TRACE(UTIL, DBG2, function);
    return succeeded(host::startService(m_name, arguments), function, "StartService");
}

bool AServiceWin32::Stop(std::chrono::seconds timeout) {
    constexpr auto function = "AServiceWin32::Stop";
    TRACE(UTIL, DBG2, function);
    if (!IsInstalled())
        return false;
    const host::Waiting waiting({timeout, &AThread::current().stopFlag()});
    ErrorCode error;
    do {
        error = host::controlService(m_name, ServiceControl::Stop);
    } while (error == Error::ServiceSilent && !waiting.over());
    if (!succeeded(error, function, "ControlService"))
        return false;
    const auto status = host::waitForStop(m_name, waiting.rest());
    return succeeded(status.code(), function, "QueryService") &&
           status->state == ServiceState::Stopped;
}

bool AServiceWin32::IsRunning() const {
    if (!IsInstalled())
        return false;
    const auto state = Status();
    return state && (*state == ServiceState::StopPending || *state == ServiceState::Running);
}

host::Result<ServiceState> AServiceWin32::Status() const {
    constexpr auto function = "AServiceWin32::Status";
    TRACE(UTIL, DBG2, function);
    const auto status = host::queryService(m_name);
    if (!succeeded(status.code(), function, "QueryServiceStatus"))
        return host::Failure{status.code()};
    return status->state;
}
