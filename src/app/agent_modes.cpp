// The modes in which the agent itself runs.

#include <unistd.h>

#include <atomic>
#include <future>
#include <mutex>
#include <stdexcept>

#include "app/instance.h"
#include "app/launch.h"
#include "app/log_set_up.h"
#include "app/modes.h"
#include "log/config.h"
#include "log/log.h"
#include "runtime/thread.h"
#include "runtime/thread_barrier.h"
#include "service/service_win32.h"

using namespace std::chrono_literals;

namespace {

class CService : public AServiceWin32 {
public:
    CService(const std::string& name, std::function<int()> agent)
        : AServiceWin32(name, 5s), m_agent(std::move(agent)) {}

private:
    int RunService() override { return m_agent(); }
    void OnStop() override;
    void Event(uint32_t type, uint32_t data) override;

    const std::function<int()> m_agent;
    uint32_t m_consoleSession = 0xFFFFFFFE;  // none, so that the first one is new
};

std::atomic<bool> isStopOrdered = false;

// Whatever keeps an agent that has begun to end, its service ends in time. It starts again then,
// unless it was told to stop.
void limitEnd() {
    static std::once_flag isLimited;
    std::call_once(isLimited, [] {
        CThread limit;
        limit.start("svc:end", [] {
            interruptibleSleep(5s);
            const bool isStopped = isStopOrdered;
            if (isStopped)
                AServiceWin32::ReportStopped();
            else
                AServiceWin32::CreateDeadmanThread(2s);  // the log may hang
            tavlo::flush();
            _exit(isStopped ? 0 : 1);
        });
        limit.abandon();
    });
}

void CService::OnStop() {
    isStopOrdered = true;
    limitEnd();
    dharl::Instance::quit(0);
}

void CService::Event(uint32_t type, uint32_t data) {
    TRACE(HARLEN_CLIENT, DBG1, "CService::Event");
    LOG(HARLEN_CLIENT, INFO) << "service event type: " << type;
    if (type != host::ServiceControl::ConsoleConnect || data == m_consoleSession)
        return;
    LOGF(HARLEN_CLIENT, INFO, "physical console changed: %d -> %d", int(m_consoleSession),
         int(data));
    m_consoleSession = data;
    dharl::Instance::setEnabled(true);
}

}  // namespace

int dharl::runAsService(const std::string& name, const std::function<int()>& agent) {
    // Its threads may outlive this call.
    static CService& service = *new CService(name, agent);
    return int(service.Run());
}

int dharl::runService(const std::string& endpoint, AConfigDB& settings, AConfigDB& proxySettings) {
    // A user can have hundreds of sessions, and hold up whoever looks at them.
    CThread launcher;
    launcher.start("svc:ui", launchUIIntoAllSessions);
    launcher.abandon();
    tagProcess("HSVC");
    Instance agent(endpoint, settings, proxySettings, Instance::Kind::Service);
    const struct End {
        ~End() { limitEnd(); }
    } end;
    return agent.exec();
}

int dharl::runAll(const std::string& endpoint, AConfigDB& settings, AConfigDB& proxySettings) {
    TRACE(HARLEN_CLIENT, DBG1, "dharl::Instance::runAll");
    tagProcess("HARLA");
    AThread& userInterface = AThread::current();
    CThreadBarrier isReady(2);
    std::promise<int> end;
    CThread agentThread;
    agentThread.start("svc-thr", [&] {
        try {
            Instance agent(endpoint, settings, proxySettings, Instance::Kind::Combined);
            if (!isReady.arrive({10s}))
                throw std::runtime_error("service thread failed to wait on barrier");
            end.set_value(agent.exec());
        } catch (...) {
            end.set_exception(std::current_exception());
        }
        userInterface.requestStop();
    });
    if (isReady.arrive({5min}))
        runUI(endpoint, false);
    else if (!userInterface.isStopRequested())
        throw std::runtime_error("service thread failed to start within timeout");
    agentThread.requestStop();
    agentThread.wait();
    return end.get_future().get();
}
