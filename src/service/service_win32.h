#pragma once

#include <chrono>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "host/service/service.h"
#include "platform/command_line_args.h"
#include "runtime/thread.h"

// The service that this program is, or one that it registers and controls. Failures are logged.
//
// In the service one object of a subclass calls Run() and lives as long as the process:
//
//     class Agent : public AServiceWin32 {
//         using AServiceWin32::AServiceWin32;
//         int RunService() override { return m_queue.exec(); }
//         void OnStop() override {
//             m_queue.enqueue([] { throw ev::ExitException(0, "stopped"); });
//         }
//     };
class AServiceWin32 {
public:
    AServiceWin32(std::string name, std::chrono::seconds stopWaitHint);
    virtual ~AServiceWin32() = default;
    AServiceWin32(const AServiceWin32&) = delete;
    AServiceWin32& operator=(const AServiceWin32&) = delete;

    // --- In the service

    // For the start of every process: with `--quiet-restart-service NAME` this one is only there to
    // stop that service and start it again, and ends here.
    static void init(const CCmdLineArgs& arguments = CCmdLineArgs::current());

    // Returns when the body has ended as it should; NotAService at once when the process wasn't
    // started as one. When the body fails the process ends with 1, and the service starts again.
    host::ErrorCode Run();

    // For whoever ends the process while the body still runs. If that takes more than 2 s it ends
    // with 1. Without a service nothing happens.
    static void ReportStopped();
    // Ends the process with 1 after that time. A new one takes the place of the last.
    static void CreateDeadmanThread(std::chrono::milliseconds limit);

    // --- From outside

    // With an empty path it is this program. One that exists keeps everything but the delay with
    // which it starts again after a failure; 0: none, or the one it has.
    bool Install(const std::string& displayName, const std::string& description,
                 const std::string& binaryPath, const std::vector<std::string>& arguments,
                 std::chrono::seconds restartDelay);
    bool SetRestart(std::chrono::milliseconds delay);
    bool Uninstall();
    bool IsInstalled() const;  // and not about to go

    bool Start(const std::vector<std::string>& arguments = {});
    bool Stop(std::chrono::seconds timeout);  // false: it still runs then
    bool IsRunning() const;
    host::Result<host::ServiceState> Status() const;

protected:
    // What a body throws that wants to be started again without having failed. Some seconds pass.
    struct QuietRestartService {};

    // Those of its start, the service's name first.
    const std::vector<std::string>& Arguments() const { return m_arguments; }

    // On a thread of its own. Anything but 0 is a failure, also for whoever wants a fresh start at
    // once.
    virtual int RunService() { return 1; }

    // On the thread of Run(), so neither may take long. An event is a change of sessions, with its
    // type and the session, or one of the controls that anybody may define, with type 128 and its
    // number without that bit.
    virtual void OnStop() {}
    virtual void Event(uint32_t /*type*/, uint32_t /*data*/) {}

private:
    void serviceMain();
    int runBody();
    void handle(const host::ServiceControl& control);
    template <class Change>
    void report(Change change);

    const std::string m_name;
    const std::chrono::milliseconds m_stopWaitHint;
    std::vector<std::string> m_arguments;

    std::mutex m_statusMutex;
    host::ServiceStatus m_status;

    std::mutex m_deadmanMutex;  // apart, as a report may hang
    std::unique_ptr<CThread> m_deadman;
};
