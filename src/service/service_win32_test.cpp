#include "service/service_win32.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <fstream>
#include <future>
#include <thread>

#include "host/clock.h"
#include "host/process.h"
#include "host/testing.h"
#include "log/config.h"
#include "platform/environment.h"

using namespace std::chrono_literals;
using host::Error;
using host::ServiceControl;
using host::ServiceState;

namespace {

// --- This program as the service. Events tell how it is to end.

constexpr uint32_t Failure = 1, Exception = 2, HangStopped = 3, Restart = 4;

void write(const std::string& line) {
    std::ofstream(getenv("HARLEN_HOST_ROOT") + std::string("heard"), std::ios::app) << line + "\n";
}

class Agent : public AServiceWin32 {
public:
    Agent() : AServiceWin32("agent", 5s) {}

private:
    int RunService() override {
        std::string text = isRunningAsService() ? "run" : "run alone";
        for (size_t i = 1; i < Arguments().size(); ++i)
            text += " " + Arguments()[i];
        write(text);
        switch (m_end.get_future().get()) {
            case Failure:
                return 3;
            case Exception:
                throw std::runtime_error("broken");
            case HangStopped:
                ReportStopped();
                pause();
                break;
            case Restart:
                throw QuietRestartService();
        }
        return 0;
    }
    void OnStop() override {
        write("stop");
        m_end.set_value(0);
    }
    void Event(uint32_t type, uint32_t data) override {
        write("event " + std::to_string(type) + " " + std::to_string(data));
        if (data <= Restart)
            m_end.set_value(data);
    }

    std::promise<uint32_t> m_end;
};

// --- And as its test

class ServiceWin32 : public testing::Test {
protected:
    ServiceWin32() {
        m_machine.set({{"sessions", nlohmann::json::array()}});
        m_supervisor = *host::start({host::builtFile("harlen-services")});
        while (host::queryService("agent").code() == Error::NoSupervisor)
            std::this_thread::sleep_for(10ms);
    }
    ~ServiceWin32() {
        kill(m_supervisor, SIGTERM);
        EXPECT_EQ(*host::waitFor(m_supervisor, {}), 0);
    }

    bool hears(const std::string& text) const {
        for (int i = 0; i < 3000 && !heard().ends_with(text); ++i)
            std::this_thread::sleep_for(10ms);
        return heard().ends_with(text);
    }
    std::string heard() const { return host::contentOf(m_machine.path() + "heard"); }
    static void ask(uint32_t end) {
        host::controlService("agent", ServiceControl::FirstOfUsers + end);
    }

    host::TestHost m_machine;
    pid_t m_supervisor;
    AServiceWin32 m_agent{"agent", 5s};
};

TEST_F(ServiceWin32, runsUntilItIsStopped) {
    EXPECT_FALSE(m_agent.Stop(1s));
    EXPECT_FALSE(m_agent.IsRunning());
    ASSERT_TRUE(m_agent.Install("Agent", "", "", {"--service"}, 0s));
    EXPECT_TRUE(m_agent.Start());
    EXPECT_TRUE(hears("run\n"));
    EXPECT_TRUE(m_agent.IsRunning());
    EXPECT_FALSE(m_agent.Start());
    host::controlService("agent", 200);
    EXPECT_TRUE(hears("event 128 72\n"));
    EXPECT_TRUE(m_agent.Stop(30s));
    EXPECT_TRUE(hears("stop\n"));
    EXPECT_EQ(*m_agent.Status(), ServiceState::Stopped);

    EXPECT_TRUE(m_agent.Install("Other", "", "/other", {}, 0s)) << "it exists, and stays as it is";
    EXPECT_TRUE(m_agent.Start());
    EXPECT_TRUE(m_agent.Uninstall());
    EXPECT_FALSE(m_agent.IsInstalled());
    EXPECT_FALSE(m_agent.Install("Agent", "", "", {"--service"}, 0s)) << "not before it has ended";
}

TEST_F(ServiceWin32, startsAgainWhenItsBodyFails) {
    ASSERT_TRUE(m_agent.Install("Agent", "", "", {"--service"}, 0s));
    m_agent.SetRestart(10ms);
    m_agent.Start();
    for (const uint32_t end : {Failure, Exception}) {
        ASSERT_TRUE(hears("run\n"));
        ask(end);
        EXPECT_TRUE(hears("event 128 " + std::to_string(end) + "\nrun\n"));
    }
    ask(HangStopped);
    EXPECT_EQ(host::waitForStop("agent", {30s})->state, ServiceState::Stopped);
    while (!host::childrenOf(m_supervisor).empty())
        std::this_thread::sleep_for(100ms);
    EXPECT_TRUE(hears("event 128 3\n")) << "ended by its deadman, but it had stopped";
}

TEST_F(ServiceWin32, startsAgainOnRequest) {
    ASSERT_TRUE(m_agent.Install("Agent", "", "", {"--service"}, 0s));
    m_agent.Start({"a b", "now"});
    ASSERT_TRUE(hears("run a b now\n"));
    ask(Restart);
    EXPECT_TRUE(hears("event 128 4\nrun\n")) << "without a delay for failures it was none";
}

TEST_F(ServiceWin32, outsideOfAServiceNothingHappens) {
    AServiceWin32::ReportStopped();
    AServiceWin32::CreateDeadmanThread(0ms);
    const tavlo::Capture log(tavlo::Category::UTIL, tavlo::Level::ERROR);
    EXPECT_EQ(Agent().Run(), Error::NotAService);
    EXPECT_TRUE(log.contains("FAIL: AServiceWin32::Run StartServiceCtrlDispatcher 1063"));
}

}  // namespace

int main(int count, char** arguments) {
    if (count > 1 && std::string_view(arguments[1]) == "--service")
        return int((new Agent)->Run());
    CThread hurry;
    if (count > 1 && std::string_view(arguments[1]) == "--quiet-restart-service")
        hurry.start("hurry", [] {
            for (auto shift = 1s; interruptibleSleep(100ms); shift += 1s)
                host::shiftClocks(shift, shift);
        });
    AServiceWin32::init();
    testing::InitGoogleTest(&count, arguments);
    return RUN_ALL_TESTS();
}
